import { translateNow } from '../i18n/translate-now'
import { isPathWithin, normalizePath } from '../lib/paths'
import { listKnownSessions } from '../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../sessions/lists/session-records'
import { readRepository } from '../sessions/worktrees/read-repository'
import { getSessionStatusType } from '../sync/sync-reads'
import { confirmQuestion } from '../ui/dialogs/confirm-question'

/**
 * Before many files of a checkout change at once (checkout, merge, reset, stash, revert): an agent at work there would lose its
 * ground, and a chat that was taken back would later write its old files over the new ones. Answers whether to go on; asks only
 * when there is such a session. `directory` may be a part of the checkout: the rest of it changes, too.
 */
export async function askBesideSessions(directory: string): Promise<boolean> {
  const root = await readRepository(normalizePath(directory)).then(({ repository }) => repository?.worktreeRoot, () => undefined)
  const sessions = listKnownSessions().filter((session) => {
    const place = resolveSessionDirectory(session)
    return isPathWithin(place, directory) || (root !== undefined && isPathWithin(place, root))
  })
  const working = sessions.find(({ id }) => ['busy', 'retry'].includes(getSessionStatusType(id) ?? 'idle'))
  const session = working ?? sessions.find(({ revert }) => revert)
  if (!session) return true
  const reason = working ? 'working' : 'reverted'
  return confirmQuestion.ask({
    title: translateNow(`gitView.sessions.${reason}.title`),
    message: translateNow(`gitView.sessions.${reason}.message`, { session: session.title }),
    action: translateNow('gitView.sessions.goOn'),
  })
}
