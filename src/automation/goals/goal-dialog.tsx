/*
 * Shows and edits the goal of one session in a dialog that any component can open. A small store
 * holds which session is meant and whether there is unsaved text; opening, closing and the
 * question before discarding all work through it. The dialog reads the goal and its objective,
 * then shows either the form or, if the text can't be read, a notice with a way to remove the
 * goal. Saving and removing go through the goal actions, and the dialog closes once they succeed.
 */
import { useState } from 'react'
import { create } from 'zustand'
import { longestObjective } from '../../contract/sessions'
import { useI18n } from '../../i18n/i18n-provider'
import { translateNow } from '../../i18n/translate-now'
import type { SessionGoal } from '../../sessions/metadata/session-goal'
import { goalLooks } from '../../sessions/metadata/session-goal-looks'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { NumberInput } from '../../ui/number-input'
import { Textarea } from '../../ui/textarea'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { useLastShown } from '../../ui/use-last-shown'
import { changeGoal, type GoalPlace, removeGoal } from './goal-actions'
import { describeReason, describeUsage, useObjective, useSessionGoal } from './use-session-goal'

/** `isWritten`: it has a text that is neither saved nor on its way. */
const useOpenGoal = create<{ place: GoalPlace | null; isWritten: boolean }>()(() => ({ place: null, isWritten: false }))

/**
 * Only the place is set here. That the dialog starts without unsaved text relies on close having
 * reset isWritten.
 */
export const openGoalDialog = (place: GoalPlace) => useOpenGoal.setState({ place })
/**
 * Both fields are reset together: an isWritten left at true would make the next goal ask about
 * discarding text that nobody wrote.
 */
const close = () => useOpenGoal.setState({ place: null, isWritten: false })
/**
 * The way out for whatever may lose text: the cancel button and the dialog's own closing. The flag
 * is read when it is called, so while a save runs, with the flag cleared, no question is asked.
 */
const leave = async () => {
  const question = {
    title: translateNow('sessions.scheduledTasks.editor.discard.question'),
    action: translateNow('sessions.scheduledTasks.editor.discard.action'),
    destructive: true,
  }
  if (!useOpenGoal.getState().isWritten || (await confirmQuestion.ask(question))) close()
}

/** Shows how the goal of a session stands, and changes it. */
export function GoalDialog() {
  const { t } = useI18n()
  const place = useOpenGoal((state) => state.place)
  // Whether the dialog is open depends on `place`, what it contains on `shown`, so the contents
  // needn't vanish at the moment `place` becomes null.
  const shown = useLastShown(place)
  const goal = useLastShown(useSessionGoal(shown?.sessionId ?? null))
  // Hooks must run on every render, so a blank place stands in while there is none. The result has
  // three cases below: undefined shows the notice, a string (even an empty one) shows the form,
  // and anything else shows the title alone.
  const objective = useObjective(shown ?? { sessionId: '', directory: null }, goal)
  // The form's key joins session and goal id, so a goal that replaces another gets a fresh form,
  // and text typed for the former one isn't saved into it.
  return (
    <Dialog open={place !== null} onOpenChange={(isOpen) => !isOpen && void leave()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('chat.goal.dialog.titleManage')}</DialogTitle>
        </DialogHeader>
        {shown && goal && objective === undefined && <UnreadGoal place={shown} goal={goal} />}
        {shown && goal && typeof objective === 'string' && (
          <GoalForm key={`${shown.sessionId}:${goal.id}`} place={shown} goal={goal} objective={objective} />
        )}
      </DialogContent>
    </Dialog>
  )
}

/** A goal whose text can't be read. It can be removed all the same. */
function UnreadGoal({ place, goal }: { place: GoalPlace; goal: SessionGoal }) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const remove = async () => {
    setBusy(true)
    // The failure handler is the second argument of `then`, so a rejected removal is shown and the
    // dialog stays open. Either way the promise settles normally and the busy state ends on the
    // next line.
    await removeGoal(place, goal).then(close, (error: unknown) => toast.failure(t('chat.goal.toast.actionFailed'), error))
    setBusy(false)
  }
  return (
    <>
      <p className="text-muted-foreground">{t('chat.goal.dialog.unread')}</p>
      <DialogFooter>
        <Button size="sm" variant="destructive" className="sm:me-auto" disabled={isBusy} onClick={() => void remove()}>
          {t('chat.goal.action.clear')}
        </Button>
        <Button size="sm" variant="outline" onClick={close}>
          {t('chat.goal.action.close')}
        </Button>
      </DialogFooter>
    </>
  )
}

/**
 * What the number field starts from when a limit is switched on for a goal that has none.
 */
const usualBudget = 200_000

/**
 * Edits on top of the goal as it stands: each field has a local value that is null until touched,
 * and the goal's own value shows through until then. A goal that is complete, comes from a plan or
 * is cut shows its text read-only; a complete one also loses the budget and the save button.
 */
function GoalForm({ place, goal, objective }: { place: GoalPlace; goal: SessionGoal; objective: string }) {
  const { t } = useI18n()
  // Until something is changed here, it is as another device may have changed it meanwhile.
  const [written, setWritten] = useState<string | null>(null)
  // The switch and the number are kept apart, so switching the limit off and on again brings back
  // the number that was entered.
  const [isLimited, setLimited] = useState<boolean | null>(null)
  const [limit, setLimit] = useState<number | null>(null)
  const text = written ?? objective
  // `??` binds more loosely than `!==`, so this reads as the switch if touched, else whether the
  // goal has a budget. With `||`, a switch turned off would fall back to the goal's own budget.
  const hasBudget = isLimited ?? goal.tokenBudget !== null
  // With a stored budget of 300,000 and nothing entered this is 300,000; after entering 500,000 it
  // is 500,000; with neither it is 200,000.
  const budget = limit ?? goal.tokenBudget ?? usualBudget
  const [isBusy, setBusy] = useState(false)
  const isReached = goal.status === 'complete'
  const tokenBudget = hasBudget ? budget : null
  // Reaching the limit counts as used up: 200,000 tokens used against a budget of 200,000 blocks
  // saving, while 250,000 allows it. Without a limit it is never used up.
  const isUsedUp = tokenBudget !== null && goal.tokensUsed >= tokenBudget
  const isChanged = text.trim() !== objective || tokenBudget !== goal.tokenBudget
  // A goal that isn't active can be saved unchanged, because saving also makes it active. The
  // length is checked on the text as typed, outer spaces included, which matches the counter shown
  // by the field.
  const canSave = !isBusy && text.trim() !== '' && text.length <= longestObjective && !isUsedUp && (isChanged || goal.status !== 'active')
  // Runs a save or a removal. The unsaved mark is taken off first, as the text is now on its way,
  // and put back if the action fails, so that leaving asks again. The dialog closes only on
  // success; on failure the form keeps what was typed.
  const run = async (action: () => Promise<void>) => {
    setBusy(true)
    const { isWritten } = useOpenGoal.getState()
    useOpenGoal.setState({ isWritten: false })
    try {
      await action()
      close()
    } catch (error) {
      useOpenGoal.setState({ isWritten })
      toast.failure(t('chat.goal.toast.actionFailed'), error)
    } finally {
      setBusy(false)
    }
  }
  const { evaluationProviderID, evaluationModelID } = goal
  // Missing parts are dropped, so one id alone appears without a slash, and with neither the line
  // is left out.
  const checker = [evaluationProviderID, evaluationModelID].filter(Boolean).join('/')
  const reason = describeReason(goal, t)
  return (
    <>
      <div className="flex flex-col gap-1 rounded-lg border p-3">
        <p className="flex flex-wrap gap-x-1.5">
          <span className={`font-medium ${goalLooks[goal.status].color}`}>{t(goalLooks[goal.status].label)}</span>
          <span className="text-muted-foreground tabular-nums">
            {[describeUsage(goal, t), t('chat.goal.usage.turns', { turns: goal.turnsUsed })]
              .filter(Boolean)
              .map((part) => `· ${part}`)
              .join(' ')}
          </span>
        </p>
        {reason && (
          <p className="wrap-anywhere">
            <bdi>{reason}</bdi>
          </p>
        )}
        {checker && (
          <p className="text-meta text-muted-foreground">
            {t('chat.goal.dialog.evaluationModelLabel')} <bdi>{checker}</bdi>
          </p>
        )}
      </div>
      {isReached || goal.isPlan || goal.isCut ? (
        <>
          {goal.isPlan && <p className="text-muted-foreground">{t('chat.goal.dialog.planNote')}</p>}
          {goal.isCut && <p className="text-muted-foreground">{t('chat.goal.dialog.cutNote')}</p>}
          <div
            tabIndex={0}
            role="region"
            dir="auto"
            aria-label={t('chat.goal.dialog.objectiveLabel')}
            className="max-h-60 overflow-y-auto wrap-anywhere whitespace-pre-wrap -outline-offset-2"
          >
            {objective}
          </div>
        </>
      ) : (
        <label className="flex flex-col gap-1.5">
          <span className="flex justify-between text-muted-foreground">
            {t('chat.goal.dialog.objectiveLabel')}
            {text.length > longestObjective * 0.9 && (
              <span className={`tabular-nums ${text.length > longestObjective ? 'text-error' : ''}`}>
                {text.length}/{longestObjective}
              </span>
            )}
          </span>
          <Textarea
            rows={4}
            value={text}
            placeholder={t('chat.goal.dialog.objectivePlaceholder')}
            onChange={({ target }) => {
              // Even an emptied field is a written value: '' isn't null, so `??` keeps it and the
              // old objective doesn't jump back in.
              setWritten(target.value)
              // Compared the same way as for saving, so typing the original words again, or only
              // adding spaces around them, takes the mark off.
              useOpenGoal.setState({ isWritten: target.value.trim() !== objective })
            }}
          />
        </label>
      )}
      {!isReached && (
        <div className="flex flex-col gap-1">
          <div className="flex min-h-8 flex-wrap items-center justify-between gap-3">
            <label className="flex items-center gap-2">
              <ToggleSwitch checked={hasBudget} onCheckedChange={setLimited} />
              {t('chat.goal.dialog.budgetLabel')}
            </label>
            {hasBudget && (
              <NumberInput
                aria-label={t('chat.goal.dialog.budgetLabel')}
                value={budget}
                min={1_000}
                max={100_000_000}
                step={50_000}
                className="w-28"
                deferExternalValueWhileFocused
                onValueChange={(value) => setLimit(Math.max(1_000, Math.floor(value)))}
              />
            )}
          </div>
          {hasBudget && (
            <p className={`text-meta ${isUsedUp ? 'text-warning' : 'text-muted-foreground'}`}>
              {t(isUsedUp ? 'chat.goal.dialog.budgetUsed' : 'chat.goal.dialog.budgetHint')}
            </p>
          )}
        </div>
      )}
      <DialogFooter>
        <Button
          size="sm"
          variant="destructive"
          className="sm:me-auto"
          disabled={isBusy}
          onClick={() => void run(() => removeGoal(place, goal))}
        >
          {t('chat.goal.action.clear')}
        </Button>
        <Button size="sm" variant="outline" onClick={() => void leave()}>
          {t(isReached ? 'chat.goal.action.close' : 'chat.goal.action.cancel')}
        </Button>
        {!isReached && (
          <Button
            size="sm"
            disabled={!canSave}
            onClick={() =>
              void run(() => changeGoal(place, goal, { objective: text.trim() === objective ? undefined : text.trim(), tokenBudget }))
            }
          >
            {t(goal.status === 'active' ? 'chat.goal.action.save' : 'chat.goal.action.saveAndResume')}
          </Button>
        )}
      </DialogFooter>
    </>
  )
}
