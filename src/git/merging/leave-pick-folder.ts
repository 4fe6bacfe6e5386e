import { isPathWithin } from '../../lib/paths'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../../sync/session-records'
import { moveSession } from '../../sessions/operations/move-session'

/** The folder of a cherry-pick goes when it ends. Sessions that resolved its conflicts live on where its commits came from. */
export async function leavePickFolder(pickDirectory: string, directory: string): Promise<void> {
  for (const session of listKnownSessions()) {
    const place = resolveSessionDirectory(session)
    if (place !== null && isPathWithin(place, pickDirectory)) await moveSession(session, place, directory)
  }
}
