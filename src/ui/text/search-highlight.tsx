import type { ReactNode } from 'react'

/** The text with every place marked at which the query stands, in whatever case; where it doesn't, its single words. */
export function highlightSearchMatch(text: string, query: string | null | undefined): ReactNode {
  if (!query) return text
  const whole = splitAt(text, [query])
  const pieces = whole.length === 1 && /\S\s+\S/.test(query) ? splitAt(text, query.trim().split(/\s+/)) : whole
  if (pieces.length === 1) return text
  return pieces.flatMap((piece, index): ReactNode[] => {
    if (index % 2 === 0) return piece ? [piece] : []
    return [
      <mark key={index} className="rounded-xs bg-primary/30 text-foreground">
        {piece}
      </mark>,
    ]
  })
}

/** By a pattern, because lower case can be longer than the text itself, and places in it would be off. */
function splitAt(text: string, wanted: string[]): string[] {
  return text.split(new RegExp(`(${wanted.map((one) => one.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join('|')})`, 'iu'))
}
