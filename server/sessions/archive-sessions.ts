import type { SessionInfo } from '@opencode/client'
import type { ArchiveAnswer, MorvalenMetadata } from '../../src/contract/sessions'
import { isSameOrBelow, resolveLinks } from '../files/paths'
import { HttpFailure } from '../http/failure'
import { sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import type { ServicesWith } from '../services'

type Sessions = { found: SessionInfo[]; failedIds: string[] }
type Surroundings = Pick<ServicesWith<'sessions'>, 'openCode' | 'sessions'>

/** Rejects when the one that they make room for is in the archive by now. */
export async function archiveSessions(services: Surroundings, ids: string[], archivedAt: number, keptId?: string): Promise<ArchiveAnswer> {
  const { found, failedIds } = await readWithSides(services, ids)
  const archived = await services.sessions.archive(
    found.map((session) => session.id),
    archivedAt,
    keptId,
  )
  return { archived, failedIds }
}

/** Those of them that work in the folder, which may be gone, and those that worked for these. */
export async function archiveSessionsIn(services: Surroundings, folder: string, ids: string[]): Promise<void> {
  const { found } = await readSessions(services.openCode, ids)
  const places = new Map<string, string>()
  for (const { id, location } of found) places.set(id, await resolveLinks(location.directory))
  const isThere = ({ id, parentID }: SessionInfo): boolean =>
    isSameOrBelow(places.get(id)!, folder) || found.some((other) => other.id === parentID && isThere(other))
  const there = found.filter(isThere).map(({ id }) => id)
  if (there.length > 0) await archiveSessions(services, there, Date.now())
}

/** A side conversation goes into the archive and comes back with the session that it is about. */
export async function readWithSides({ openCode, sessions }: Surroundings, ids: string[]): Promise<Sessions> {
  const sideIds = ids.flatMap((id) => (sessions.metadata(id) as { morvalen?: MorvalenMetadata }).morvalen?.btwSessionID ?? [])
  const { found, failedIds } = await readSessions(openCode, [...ids, ...sideIds])
  return { found, failedIds: failedIds.filter((id) => ids.includes(id)) }
}

async function readSessions(openCode: OpenCodeLink, ids: string[]): Promise<Sessions> {
  const distinct = [...new Set(ids)]
  const found: SessionInfo[] = []
  for (let start = 0; start < distinct.length; start += 20) {
    const sessions = await Promise.all(distinct.slice(start, start + 20).map((id) => readSession(openCode, id)))
    found.push(...sessions.filter((session) => session !== null))
  }
  const foundIds = new Set(found.map((session) => session.id))
  return { found, failedIds: distinct.filter((id) => !foundIds.has(id)) }
}

/** Null: OpenCode knows no session with this id. An id that can't be one is refused with 400. */
export async function readSession(openCode: OpenCodeLink, id: string): Promise<SessionInfo | null> {
  const response = await openCode.request(sessionPath(id))
  if (response.status === 404 || response.status === 400) return null
  if (!response.ok) throw new HttpFailure(502, 'OpenCode could not read the session.')
  return ((await response.json()) as { data: SessionInfo }).data
}
