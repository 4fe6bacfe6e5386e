import { foldText } from '../../../lib/fold-text'
import type { FileSearchHit } from '../../../runtime/opencode/file-system'
import { fuzzyRankPaths } from '../../../ui/fuzzy'

export type MentionFileEntry = FileSearchHit & { kind: 'file' | 'directory' }

export function normalizeFileQuery(query: string): string {
  return query
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\.?\/+/, '')
}

/** Every word must be in the path, and the longest one ranks it. Of two that fit alike the folder comes first. */
export function rankMentionSearchResults(
  files: readonly FileSearchHit[],
  directories: readonly FileSearchHit[],
  query: string,
  limit = 20,
): MentionFileEntry[] {
  const entries = [
    ...directories.map((hit) => ({ ...hit, kind: 'directory' as const })),
    ...files.map((hit) => ({ ...hit, kind: 'file' as const })),
  ]
  const words = foldText(query).split(/\s+/).filter(Boolean)
  if (words.length === 0) return entries.slice(0, limit)
  const pathOf = ({ relativePath, name }: FileSearchHit) => relativePath || name
  const hasAllWords = (entry: FileSearchHit) => words.every((word) => foldText(pathOf(entry)).includes(word))
  const fitting = words.length === 1 ? entries : entries.filter(hasAllWords)
  const longest = words.reduce((best, word) => (word.length > best.length ? word : best))
  return fuzzyRankPaths(fitting, longest, pathOf, limit)
}

/** What stands behind the "@". A folder ends in a slash. */
export function mentionPathOf({ relativePath, name, kind }: MentionFileEntry): string {
  return `${relativePath || name}${kind === 'directory' ? '/' : ''}`
}
