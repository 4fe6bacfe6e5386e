import { foldText } from '../../lib/fold-text'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import type { ProjectContextEntry } from '../context/project-context-store'

export type SectionProps = {
  project: ScopeProject
  /** The folder whose panel it is. */
  directory: string
  entry: ProjectContextEntry
  /** What the user looks for. */
  query: string
  /** There is room for a list and an entry side by side. */
  isSplit: boolean
  isVisible: boolean
}

export function matchesQuery(query: string, ...texts: readonly string[]): boolean {
  const words = foldText(query).split(/\s+/)
  const searched = foldText(texts.join('\n'))
  return words.every((word) => searched.includes(word))
}
