import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { resolveSessionDirectory } from '../../sessions/lists/session-records'
import { fuzzyFilter } from '../../ui/fuzzy'

/** `directory` is empty for sessions that have none. */
export type ArchiveGroup = { directory: string; sessions: SessionRecord[] }
export type Archive = { sessions: SessionRecord[]; groups: ArchiveGroup[] }

export const archiveDirectoryOf = (session: SessionRecord) => normalizePath(resolveSessionDirectory(session))

/** Root sessions, the last archived first; their folders, the fullest first. */
export function buildArchive(archived: readonly SessionRecord[]): Archive {
  const sessions = archived.filter(({ parentID }) => !parentID).sort((one, other) => (other.time.archived ?? 0) - (one.time.archived ?? 0))
  const groups = new Map<string, ArchiveGroup>()
  for (const session of sessions) {
    const directory = archiveDirectoryOf(session)
    const group = groups.get(directory) ?? { directory, sessions: [] }
    group.sessions.push(session)
    groups.set(directory, group)
  }
  return { sessions, groups: [...groups.values()].sort((one, other) => other.sessions.length - one.sessions.length) }
}

/** A search looks in all folders. */
export function filterArchive({ sessions, groups }: Archive, search: string, directory: string | null): SessionRecord[] {
  const query = search.trim().toLowerCase()
  if (query.startsWith('ses_')) return sessions.filter(({ id }) => id.toLowerCase() === query)
  if (query) return fuzzyFilter(sessions, query, ({ title }) => [title ?? ''])
  return directory === null ? sessions : (groups.find((group) => group.directory === directory)?.sessions ?? [])
}
