/*
 * Renders the dialog that asks for the model and agent of a new session and hands the choice to
 * the request's `start` callback. `StartDialog` is open as long as its owner passes a request;
 * `StartForm` holds the wish and the goal switch as local state. The wish passes through
 * `useOfferedChoice`, and what comes out is both shown in the rows and given to `start`. The
 * button and the keyboard shortcut end in the same `confirm`.
 */
import { type KeyboardEvent, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useGoalOffer } from '../../kit/pickers/goal-offer'
import { readWorkWish, type SessionChoice, SessionChoiceRows, useOfferedChoice } from '../../kit/pickers/session-choice-rows'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { isImeComposing } from '../../ui/ime-composing'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { useLastShown } from '../../ui/use-last-shown'

export type StartRequest = {
  isInWorktree: boolean
  directory: string
  /** What is to be worked on. */
  subject: string
  /** The user can make it the goal of the session. */
  offersGoal?: boolean
  /**
   * Called after `onClose`, and its result is not awaited. `isGoal` is true only if the goal was
   * offered, a judge exists and the switch is on.
   */
  start(choice: SessionChoice, isGoal: boolean): void
}

/** Asks with which model and agent a new session shall begin. It closes at once: the session is made out of sight. */
export function StartDialog({ request, onClose }: { request: StartRequest | null; onClose(): void }) {
  const { t } = useI18n()
  // The title, subject and form read this value, because `request` itself is already null once the
  // dialog is to close.
  const shown = useLastShown(request)
  return (
    <Dialog open={request !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>
            {t(
              shown?.isInWorktree
                ? 'rightSidebar.contextNotesTodo.sendDialog.title.newWorktree'
                : 'rightSidebar.contextNotesTodo.sendDialog.title.newSession',
            )}
          </DialogTitle>
          <DialogDescription className="line-clamp-3">
            <bdi>{shown?.subject}</bdi>
          </DialogDescription>
        </DialogHeader>
        {shown && <StartForm request={shown} onClose={onClose} />}
      </DialogContent>
    </Dialog>
  )
}

function StartForm({ request: { directory, offersGoal, start }, onClose }: { request: StartRequest; onClose(): void }) {
  const { t } = useI18n()
  // Read once per mount; later changes from the rows are merged over it field by field, so picking
  // an agent leaves the wished model as it was.
  const [wished, setWished] = useState(() => readWorkWish(null, directory))
  const { choice, variants } = useOfferedChoice(wished, directory, 'startDialog')
  const { isOffered: canHaveGoal, hasJudge } = useGoalOffer(directory, offersGoal === true)
  const [isGoal, setGoal] = useState(false)
  // Guards both ways of confirming: the button and the shortcut.
  const canStart = Boolean(choice.providerID && choice.modelID)
  const confirm = () => {
    onClose()
    start(choice, canHaveGoal && hasJudge && isGoal)
  }
  // Ctrl+Enter or Cmd+Enter confirms from anywhere in the form. It listens in the capture phase,
  // so it runs before the key handlers of the controls inside. The key is swallowed even while
  // `canStart` is false, so that it triggers nothing else there.
  const confirmByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isImeComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    if (canStart) confirm()
  }
  return (
    <div className="flex min-w-0 flex-col gap-3" onKeyDownCapture={confirmByKey}>
      <SessionChoiceRows {...{ choice, variants, directory }} onChange={(fields) => setWished((held) => ({ ...held, ...fields }))} />
      {canHaveGoal && (
        <label className="flex items-start justify-between gap-4">
          <span>
            {t('rightSidebar.contextNotesTodo.sendDialog.goal')}
            <span className="block text-meta text-muted-foreground">
              {t(hasJudge ? 'rightSidebar.contextNotesTodo.sendDialog.goalHint' : 'chat.goal.button.noSmallModel')}
            </span>
          </span>
          <ToggleSwitch checked={hasJudge && isGoal} disabled={!hasJudge} onCheckedChange={setGoal} />
        </label>
      )}
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={onClose}>
          {t('rightSidebar.contextNotesTodo.sendDialog.actions.cancel')}
        </Button>
        <Button size="sm" disabled={!canStart} onClick={confirm}>
          {t('rightSidebar.contextNotesTodo.sendDialog.actions.send')}
        </Button>
      </DialogFooter>
    </div>
  )
}
