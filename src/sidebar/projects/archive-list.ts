import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { chatDirectoryRootOf } from '../../sessions/directories/chat-directories'
import { resolveSessionDirectory } from '../../sync/session-records'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { fuzzyFilter } from '../../ui/fuzzy'

/** `directory` is empty for sessions that have none. */
export type ArchiveGroup = { directory: string; sessions: SessionRecord[] }
export type Archive = { sessions: SessionRecord[]; groups: ArchiveGroup[] }

/** All chats count as one: the folders made for them mean nothing to anybody. */
export function archiveDirectoryOf(session: SessionRecord): string {
  const directory = resolveSessionDirectory(session)
  return normalizePath(chatDirectoryRootOf(directory) ?? directory)
}

/** Root sessions, the last archived first; their folders, the fullest first. A side conversation comes and goes with its session. */
export function buildArchive(archived: readonly SessionRecord[]): Archive {
  const ids = new Set(archived.map(({ id }) => id))
  const isPartOfOther = (session: SessionRecord) => {
    const { kind, originalSessionID } = readMorvalenMetadata(session)
    return Boolean(session.parentID) || (kind === 'btw' && ids.has(originalSessionID ?? ''))
  }
  const sessions = archived
    .filter((session) => !isPartOfOther(session))
    .sort((one, other) => (other.time.archived ?? 0) - (one.time.archived ?? 0))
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
