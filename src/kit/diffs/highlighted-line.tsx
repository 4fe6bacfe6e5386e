import { type CSSProperties, useEffect, useMemo, useState } from 'react'
import { peekHighlightLines, requestHighlightLines } from '../../markdown/code/highlight-client'
import { markdownSyntaxVariables } from '../../markdown/code/syntax-variables'
import { useThemeSystem } from '../../theme/theme-system'

/** More would keep the one worker from all other code for seconds. */
const longestHighlighted = 200_000

/** The markup of each line, once it is there. It changes colours only, never the layout. */
export function useHighlightedLines(code: string, language: string): readonly string[] | null {
  const isWanted = language !== 'text' && code !== '' && code.length <= longestHighlighted
  const known = useMemo(() => (isWanted ? peekHighlightLines(code, language).lines : null), [isWanted, code, language])
  const [answer, setAnswer] = useState<{ code: string; language: string; lines: string[] | null } | null>(null)
  useEffect(() => {
    if (!isWanted || known) return undefined
    let isCurrent = true
    void requestHighlightLines(code, language).then((lines) => isCurrent && setAnswer({ code, language, lines }))
    return () => {
      isCurrent = false
    }
  }, [isWanted, known, code, language])
  return known ?? (answer?.code === code && answer.language === language ? answer.lines : null)
}

/** The style of an element around highlighted lines. */
export function useSyntaxColors(): CSSProperties {
  const { currentTheme } = useThemeSystem()
  return useMemo(() => markdownSyntaxVariables(currentTheme), [currentTheme])
}

const lineClasses = 'block min-h-lh min-w-0 flex-1 ps-2 pe-3 whitespace-pre-wrap no-underline wrap-anywhere [tab-size:4]'

export function HighlightedLine({ as: Tag = 'span', text, markup }: { as?: 'span' | 'ins' | 'del'; text: string; markup?: string }) {
  return markup ? <Tag className={lineClasses} dangerouslySetInnerHTML={{ __html: markup }} /> : <Tag className={lineClasses}>{text}</Tag>
}

/** `digits`: of the greatest number in its column. */
export function LineNumber({ value, digits }: { value?: number | null; digits: number }) {
  return (
    <span
      aria-hidden="true"
      className="box-content shrink-0 ps-2 pe-1 text-end text-faint-foreground select-none"
      style={{ width: `${Math.max(2, digits)}ch` }}
    >
      {value}
    </span>
  )
}
