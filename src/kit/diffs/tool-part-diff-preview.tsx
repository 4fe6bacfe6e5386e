/*
 * Draws a patch as rows of line numbers, signs and code, in one column or side by side. The patch
 * is parsed once into rows and into the full texts of its old and new side. Each text is
 * highlighted as a whole, and a cell finds its markup by its index in the text of its side. Until
 * markup arrives the cell shows its plain content.
 */
import { memo, useMemo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { getLanguageForPath } from '../../lib/languages'
import { GradualRows } from './gradual-rows'
import { HighlightedLine, LineNumber, useHighlightedLines, useSyntaxColors } from './highlighted-line'
import type { DiffLayout } from './diff-layout'
import { buildDiffRows, type DiffCell, pairDiffRows, type SplitRow, type UnifiedRow } from './diff-rows'
import { readPatchPath } from './patch-text'

export type DiffProps = {
  diff: string
  diffViewMode?: DiffLayout
  /** Tells the language, where the patch names no file. */
  filePath?: string
}

/**
 * The tag names must stay literal types, since HighlightedLine accepts only these three; `as
 * const` sees to that.
 */
const looks = {
  added: { as: 'ins', sign: '+', row: 'bg-(--tools-edit-added-bg)', margin: 'text-success' },
  removed: { as: 'del', sign: '−', row: 'bg-(--tools-edit-removed-bg)', margin: 'text-error' },
  context: { as: 'span', sign: '', row: '', margin: '' },
} as const

/** The patch of one file. It has its final size when it is first drawn: the colours of the code come later and move nothing. */
export const ToolPartDiffPreview = memo(function ToolPartDiffPreview({ diff, diffViewMode, filePath }: DiffProps) {
  const { rows, oldText, newText, digits } = useMemo(() => buildDiffRows(diff), [diff])
  // Any mode other than 'side-by-side', a missing one too, leaves the rows unpaired.
  const shownRows = useMemo(() => (diffViewMode === 'side-by-side' ? pairDiffRows(rows) : rows), [rows, diffViewMode])
  // An unknown language becomes 'text', for which useHighlightedLines asks for no markup.
  const language = useMemo(() => getLanguageForPath(filePath ?? readPatchPath(diff) ?? '') ?? 'text', [filePath, diff])
  const oldMarkup = useHighlightedLines(oldText, language)
  // Added and unchanged cells take their markup from here, only removed ones from the old side.
  // The index of an unchanged cell must therefore count in the new text.
  const newMarkup = useHighlightedLines(newText, language)
  // A file that is new or gone has only one column of numbers.
  const sides = (['oldNumber', 'newNumber'] as const).filter((side) => rows.some((row) => side in row))

  const drawCell = (cell: DiffCell | undefined, numbers: readonly ('oldNumber' | 'newNumber')[], key?: number) => {
    // One half of a pair may have no counterpart; a filled blank keeps its place in the grid.
    if (!cell) return <div className="bg-muted" />
    const look = looks[cell.type]
    return (
      <div key={key} className={`flex min-w-0 ${look.row}`}>
        {numbers.map((side) => (
          <LineNumber key={side} value={cell[side]} digits={digits} />
        ))}
        <span aria-hidden="true" className={`box-content w-[1ch] shrink-0 ps-1.5 select-none ${look.margin}`}>
          {look.sign}
        </span>
        <HighlightedLine as={look.as} text={cell.content} markup={(cell.type === 'removed' ? oldMarkup : newMarkup)?.[cell.index]} />
      </div>
    )
  }
  const drawRow = (row: UnifiedRow | SplitRow, key: number) => {
    if (row.type === 'gap') return <Gap key={key} count={row.count} />
    // A row outside a pair shows the columns found in `sides`, one or two. The halves of a pair
    // each have one fixed column.
    if (row.type !== 'pair') return drawCell(row, sides, key)
    return (
      <div key={key} className="grid grid-cols-2 divide-x">
        {drawCell(row.before, ['oldNumber'])}
        {drawCell(row.after, ['newNumber'])}
      </div>
    )
  }
  // useSyntaxColors is a hook that is called inside the markup, so no early return may be put
  // before this one.
  return (
    <div dir="ltr" className="py-1 font-mono text-code text-code-foreground" style={useSyntaxColors()}>
      <GradualRows<UnifiedRow | SplitRow> rows={shownRows} drawRow={drawRow} />
    </div>
  )
})

/**
 * With a count of 0 the strip is still drawn, but without words.
 */
function Gap({ count }: { count: number }) {
  const { t } = useI18n()
  return (
    <div dir="auto" className="flex h-6 items-center bg-muted px-3 font-sans text-micro text-muted-foreground select-none">
      {count > 0 && t(byCount(count, 'diffView.unchangedLine', 'diffView.unchangedLines'), { count })}
    </div>
  )
}
