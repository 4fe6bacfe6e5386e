/*
 * Draws the lines of a file with syntax colors and, where there are any, line numbers. The text is
 * highlighted as a whole and handed out again by row.
 */
import { useMemo } from 'react'
import { GradualRows } from '../../../kit/diffs/gradual-rows'
import { HighlightedLine, LineNumber, useHighlightedLines, useSyntaxColors } from '../../../kit/diffs/highlighted-line'
import type { ReadOutputLine } from '../outputs/output-parsers'

/** Lines of a file with their numbers. */
export function HighlightedLinesView({ lines, language }: { lines: readonly ReadOutputLine[]; language: string }) {
  // Info lines are joined in too, though drawn without colors, so that `markup[index]` belongs to
  // `lines[index]`.
  const markup = useHighlightedLines(
    useMemo(() => lines.map(({ text }) => text).join('\n'), [lines]),
    language,
  )
  // The last numbered line stands for the greatest, which needs ascending lines. If it is 120,
  // each number gets room for three digits; if no line has a number, the column is left out.
  const greatest = lines.findLast(({ lineNumber }) => lineNumber !== null)?.lineNumber
  const drawRow = ({ text, lineNumber, isInfo }: ReadOutputLine, index: number) => (
    <div key={index} className={isInfo ? 'flex text-muted-foreground' : 'flex'}>
      {greatest != null && <LineNumber value={lineNumber} digits={String(greatest).length} />}
      <HighlightedLine text={text} markup={isInfo ? undefined : markup?.[index]} />
    </div>
  )
  return (
    <div dir="ltr" className="py-2 font-mono text-code text-code-foreground" style={useSyntaxColors()}>
      <GradualRows rows={lines} drawRow={drawRow} />
    </div>
  )
}
