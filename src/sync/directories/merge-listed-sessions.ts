import type { SessionRecord } from '../../runtime/opencode/records'
import { patchesSinceStored } from '../session-records'
import { chooseOverListed } from '../events/record-patches'
import type { ChildStoreState } from './child-store'
import { compareIds } from '../messages/message-order'
import { keepIfSame } from '../same-content'

type Revisions = Pick<ChildStoreState, 'sessionEventRevision' | 'sessionDeletedRevision'> & {
  /** The store's revision when the listing began. */
  baseline: number
}

/**
 * The folder's sessions after a complete listing. What events changed or deleted since it began stays as the events left
 * it; a held session that the listing lacks goes. Records and lists that say the same stay the same objects.
 */
export function mergeListedSessions(
  listed: readonly SessionRecord[],
  held: SessionRecord[],
  { baseline, sessionEventRevision, sessionDeletedRevision }: Revisions,
): { sessions: SessionRecord[]; rootCount: number } {
  const isNewer = (revision: number | undefined) => revision !== undefined && revision > baseline
  const heldById = new Map(held.map((session) => [session.id, session]))
  const sessions = new Map<string, SessionRecord>()
  for (const session of listed) {
    const own = heldById.get(session.id)
    // Events leave out what the server adds to records that are read.
    const newer = own && isNewer(sessionEventRevision[session.id]) ? chooseOverListed(own, session) : session
    sessions.set(session.id, own && patchesSinceStored(own) ? newer : keepIfSame(own, newer))
  }
  for (const session of held) {
    if (isNewer(sessionEventRevision[session.id]) && !sessions.has(session.id)) sessions.set(session.id, session)
  }
  for (const id of [...sessions.keys()]) if (isNewer(sessionDeletedRevision[id])) sessions.delete(id)

  const merged = [...sessions.values()].sort((one, other) => compareIds(one.id, other.id))
  const isSame = merged.length === held.length && merged.every((session, index) => session === held[index])
  return { sessions: isSame ? held : merged, rootCount: merged.filter(({ parentID }) => !parentID).length }
}
