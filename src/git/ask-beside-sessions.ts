import { translateNow } from '../i18n/translate-now'
import { isPathWithin, normalizePath } from '../lib/paths'
import { listKnownSessions } from '../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../sessions/lists/session-records'
import { readRepository } from '../sessions/worktrees/read-repository'
import { getSessionStatusType } from '../sync/sync-reads'
import { confirmQuestion } from '../ui/dialogs/confirm-question'

const findCheckout = (directory: string) => readRepository(normalizePath(directory)).then(({ repository }) => repository, () => undefined)

/**
 * Before many files of a checkout change at once (checkout, merge, reset, stash, revert): an agent at work there would lose its
 * ground, and a chat that was taken back would later write its old files over the new ones. Answers whether to go on; asks only
 * when there is such a session. `directory` may be a part of the checkout: the rest of it changes, too.
 */
export async function askBesideSessions(directory: string): Promise<boolean> {
  const checkout = await findCheckout(directory)
  const top = checkout?.worktreeRoot ?? directory
  const isWorking = ({ id }: { id: string }) => ['busy', 'retry'].includes(getSessionStatusType(id) ?? 'idle')
  const concerned = await Promise.all(listKnownSessions().map(async (session) => {
    const place = resolveSessionDirectory(session)
    if (!isWorking(session) && !session.revert) return []
    if (isPathWithin(place, directory) || isPathWithin(place, top)) return session
    if (!isWorking(session) || !place || !isPathWithin(top, place)) return []
    // An agent works in all that its folder holds, also in other repositories, but not in worktrees of its own one.
    const around = await findCheckout(place)
    return around && around.projectDirectory === checkout?.projectDirectory ? [] : session
  }))
  const sessions = concerned.flat()
  const working = sessions.find(isWorking)
  const session = working ?? sessions[0]
  if (!session) return true
  const reason = working ? 'working' : 'reverted'
  return confirmQuestion.ask({
    title: translateNow(`gitView.sessions.${reason}.title`),
    message: translateNow(`gitView.sessions.${reason}.message`, { session: session.title }),
    action: translateNow('gitView.sessions.goOn'),
  })
}
