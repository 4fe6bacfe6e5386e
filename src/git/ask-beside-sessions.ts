import { translateNow } from '../i18n/translate-now'
import { isPathWithin, normalizePath } from '../lib/paths'
import { listKnownSessions } from '../sessions/lists/session-queries'
import { resolveSessionDirectory } from '../sync/session-records'
import { readRepository } from '../sessions/worktrees/read-repository'
import { getSessionStatusType } from '../sync/sync-reads'
import type { ConfirmDialogOptions } from '../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../ui/dialogs/confirm-question'

const findCheckout = (directory: string) =>
  readRepository(normalizePath(directory)).then(
    ({ repository }) => repository,
    () => undefined,
  )

/**
 * Before many files of a checkout change at once (checkout, merge, reset, stash, revert): an agent at work there would lose its
 * ground. Answers whether to go on; asks only when there is such an agent. `question` is asked in any case, and tells of the agent
 * too: nobody is asked twice. `directory` may be a part of the checkout: the rest of it changes, too.
 */
export async function askBesideSessions(directory: string, question?: ConfirmDialogOptions): Promise<boolean> {
  const session = await findWorkingSession(directory)
  if (!session) return question ? confirmQuestion.ask(question) : true
  const name = session.title.trim() || translateNow('sessions.sidebar.session.untitled')
  const message = translateNow('gitView.sessions.working.message', { session: name })
  return confirmQuestion.ask(
    question
      ? { ...question, message: `${question.message}\n\n${message}` }
      : { title: translateNow('gitView.sessions.working.title'), message, action: translateNow('gitView.sessions.goOn') },
  )
}

/** An agent that the files of this checkout are under the hands of. */
export async function findWorkingSession(directory: string) {
  const working = listKnownSessions().filter(({ id }) => ['busy', 'retry'].includes(getSessionStatusType(id) ?? 'idle'))
  // Mostly there is none, and the click goes on at once.
  if (working.length === 0) return null
  const checkout = await findCheckout(directory)
  const top = checkout?.worktreeRoot ?? directory
  const concerned = await Promise.all(
    working.map(async (session) => {
      const place = resolveSessionDirectory(session)
      if (isPathWithin(place, directory) || isPathWithin(place, top)) return session
      if (!place || !isPathWithin(top, place)) return []
      // An agent works in all that its folder holds, also in other repositories, but not in worktrees of its own one.
      const around = await findCheckout(place)
      return around && around.projectDirectory === checkout?.projectDirectory ? [] : session
    }),
  )
  return concerned.flat()[0] ?? null
}
