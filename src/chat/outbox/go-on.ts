import { spaceIdOfDirectory } from '../../contract/space-folders'
import { returnWithoutWorktree } from '../../git/worktrees/draft-worktree'
import { translateNow } from '../../i18n/translate-now'
import { sessionContentPlace } from '../../sessions/drafts/content-place'
import { whenOpenCodeAnswers } from '../../sessions/sending/await-connection'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'
import { waitForWorktreeBootstrap, watchWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { toast } from '../../ui/toast'
import { hasContent } from '../composer/content/composer-content'
import { readGoal } from '../sending/prepare-message'
import { settleFailedSend } from '../sending/failed-sends'
import { withPlace } from '../sending/action-failure'
import { beginGoal } from './begin-goal'
import { deliver } from './deliver'
import type { LeftMessage, OutgoingMessage } from './outbox'
import { findReturnPlace } from './return-place'

/** What had not left, or never arrived, goes on from here. What can't is back where it was written. */
export async function goOnWith(left: readonly LeftMessage[]): Promise<void> {
  await Promise.all(
    left.map(async ({ entry, canGoOn }) => {
      const { attempt, draft, road, state, followsUndo, taken, target, content } = entry.message
      const isLeftBehind = followsUndo || (state === 'lined-up' && entry.before.length === 0)
      const { pendingWorktreeRequestId } = draft ?? {}
      const hasPlace = !pendingWorktreeRequestId || pendingWorktreeRequests.isKnown(pendingWorktreeRequestId)
      const mayGoOn = canGoOn && !isLeftBehind && taken.length === 0 && road !== 'side' && hasPlace
      if (mayGoOn && !attempt) {
        if (draft) await watchSetupAgain(draft.directoryOverride)
        return deliver(entry)
      }
      const { runtimeKey, sessionId, directory } = target.identity
      if (sessionId && attempt) {
        // Where the window goes to another server meanwhile, it stays unconfirmed.
        await whenOpenCodeAnswers(runtimeKey).catch(() => {})
        if (await settleFailedSend({ runtimeKey, sessionId, directory }, attempt, true)) {
          // The server sees to that of a queued one.
          const goal = attempt.isQueued ? undefined : readGoal(content, content.text)
          if (goal) await beginGoal(entry.message, goal, true)
          return entry.release()
        }
        // Some browsers break off even a request that was made just before a reload. No command runs unasked, though.
        if (mayGoOn && content.inputMode !== 'shell' && attempt.messageId) {
          entry.change({ attempt: undefined, state: 'waiting' })
          return deliver(entry)
        }
      }
      const hasWords = hasContent(entry.message.content)
      if (!hasPlace && hasWords && draft?.directoryOverride && !spaceIdOfDirectory(draft.directoryOverride))
        returnWithoutWorktree(draft.directoryOverride)
      if (road === 'side' && hasWords) entry.change(toSideCommand(entry.message))
      // Nobody can tell of a command whether it has arrived.
      const returning = entry.giveBack(attempt && !attempt.messageId ? 'unconfirmed' : 'refused')
      if (hasWords)
        toast.warning(translateNow('chat.chatInput.toast.unsentRecovered'), withPlace(undefined, findReturnPlace(entry.message.target)))
      await returning
    }),
  )
}

/** The earlier page knew that its new worktree was still being set up. The lists that it left don't. */
async function watchSetupAgain(directory: string | null): Promise<void> {
  if (!directory || !findWorktreeOf(directory)) return
  await waitForWorktreeBootstrap(directory, 'checkout').catch(() => {})
  watchWorktreeBootstrap(directory)
}

/** The composer of a side question has left the screen, and there may be a side session by now: the command finds both. */
function toSideCommand({ target, content }: OutgoingMessage): Pick<OutgoingMessage, 'target' | 'content'> {
  const place = sessionContentPlace({ ...target.identity, sessionId: target.sessionId! })
  return { target: { ...target, ...place }, content: { ...content, text: `/btw ${content.text}` } }
}
