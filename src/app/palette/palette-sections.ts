import type { ReactNode } from 'react'
import { holdsParts, scoreWords } from './match-words'

/** One row of the palette. */
export type PaletteEntry = {
  /** Names the row among all others. */
  value: string
  title: string
  /** Stands behind the title in a softer colour, and is searched, too. */
  detail?: string
  /** Further words that find the row. */
  keywords?: string
  icon: ReactNode
  /** The keys that do the same. */
  keys?: string
  run: () => unknown
}

export type PaletteSection = {
  id: 'recentSessions' | 'sessions' | 'commands' | 'moreCommands' | 'projects' | 'settings'
  entries: readonly PaletteEntry[]
}

/** More of one kind than this is no answer but the next search. */
const mostFound = 12

/** Behind all that begins like the query. */
const partScore = 4

/**
 * What of the sections fits a query, the best first. The section that holds the best entry comes first, so that Enter runs
 * what was meant.
 */
export function searchSections(sections: readonly PaletteSection[], query: string): PaletteSection[] {
  return sections
    .map((section) => searchSection(section, query))
    .filter(({ entries }) => entries.length > 0)
    .sort((one, other) => one.best - other.best)
    .map(({ id, entries }) => ({ id, entries }))
}

function searchSection({ id, entries }: PaletteSection, query: string) {
  const found = entries
    .flatMap((entry) => {
      const { title, detail, keywords } = entry
      const score =
        scoreWords(title, query, keywords ? [detail, keywords].join(' ') : detail) ??
        // People word the titles of sessions themselves, and in languages that join words.
        (id === 'sessions' && holdsParts(title, query, detail) ? partScore : null)
      return score === null ? [] : [{ entry, score }]
    })
    .sort((one, other) => one.score - other.score)
    .slice(0, mostFound)
  return { id, entries: found.map(({ entry }) => entry), best: found[0]?.score ?? Infinity }
}
