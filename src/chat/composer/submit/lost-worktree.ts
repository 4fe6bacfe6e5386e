import { translateNow } from '../../../i18n/translate-now'
import { pathBaseName } from '../../../lib/paths'
import { acceptDraftDirectory, isDraftShown } from '../../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import type { Composer } from '../composer-types'

/**
 * What was written for a worktree that could not be made, or is gone, goes to no other folder in silence. Answers whether the user is asked; `send`
 * begins anew once they agree.
 */
export function asksForFolder(composer: Composer, send: (composer: Composer) => void): boolean {
  const { target, leftDraft } = composer
  const draft = leftDraft ?? useSessionUiStore.getState().newSessionDraft
  if (target.draftId === null || !draft.hasLostWorktree) return false
  const folder = pathBaseName(draft.directoryOverride ?? '')
  const question = {
    title: translateNow('worktree.quick.beginWithout'),
    message: translateNow('worktree.quick.beginWithoutDescription', { folder }),
    action: translateNow('worktree.quick.beginIn', { folder }),
  }
  void confirmQuestion.ask(question).then((agrees) => {
    if (!agrees) return
    if (leftDraft) return send({ ...composer, leftDraft: { ...leftDraft, hasLostWorktree: undefined } })
    if (!isDraftShown(draft)) return
    acceptDraftDirectory()
    send(composer)
  })
  return true
}
