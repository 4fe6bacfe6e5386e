/*
 * Lets the user choose the settings, instructions, worktree and goal of a session that goes on
 * from an answer. The form keeps what the user wished as state and derives from it, at each
 * render, what can be had at the moment. Those derived choices are what `onConfirm` receives,
 * whether by button or by key. Making the session is left to the caller, which sets `submitting`
 * meanwhile and closes the dialog afterwards.
 */
import { type KeyboardEvent, useEffect, useState } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { refreshGitState } from '../../git/state/read-branch'
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { isVSCodeWebView } from '../../runtime/platform'
import { worktreeTieOf } from '../../sessions/directories/session-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { isImeComposing } from '../../ui/ime-composing'
import { Textarea } from '../../ui/textarea'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { useGoalOffer } from '../../kit/pickers/goal-offer'
import { readWorkWish, SessionChoiceRows, useOfferedChoice } from '../../kit/pickers/session-choice-rows'
import type { ForkSessionChoices } from '../outbox/start-from-answer'

const usualInstructions = (isGoal: boolean) => `chat.messageBody.forkDialog.instructions.${isGoal ? 'goal' : 'default'}` as const

type ForkSessionDialogProps = {
  open: boolean
  onOpenChange(open: boolean): void
  /** The project of the source session: its models and agents are offered. */
  projectDirectory: string | null
  sourceSessionId?: string
  /** Where a worktree would come from, unless the source session works in one. */
  worktreeProjectDirectory?: string
  /** The caller is making the session. */
  submitting?: boolean
  /** The dialog stays open: the caller closes it. */
  onConfirm(choices: ForkSessionChoices): void
}

/** Asks how a new session shall go on from an answer. */
export function ForkSessionDialog(props: ForkSessionDialogProps) {
  const { t } = useI18n()
  const { open, onOpenChange, submitting } = props
  // While `submitting` is set, a request to close is swallowed, so Escape can't hide the form
  // during the work. The cancel button needs no such check, because the disabled fieldset covers
  // it.
  return (
    <Dialog open={open} onOpenChange={(next) => !submitting && onOpenChange(next)}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('chat.messageBody.actions.startNewSession')}</DialogTitle>
        </DialogHeader>
        <ForkForm {...props} />
      </DialogContent>
    </Dialog>
  )
}

function ForkForm(props: ForkSessionDialogProps) {
  const { projectDirectory: directory, sourceSessionId, worktreeProjectDirectory, submitting, onOpenChange, onConfirm } = props
  const { t } = useI18n()
  // The initialiser runs once per mount: later changes of the props don't overwrite what the user
  // has picked.
  const [wished, setWished] = useState((): ForkSessionChoices => {
    return {
      ...readWorkWish(sourceSessionId ?? null, directory),
      instructions: t(usualInstructions(false)),
      createWorktree: false,
      isGoal: false,
    }
  })
  // Merges into the state as held at that moment, so two changes before the next render both
  // survive.
  const change = (fields: Partial<ForkSessionChoices>) => setWished((held) => ({ ...held, ...fields }))
  const { choice, variants } = useOfferedChoice(wished, directory, 'forkSessionDialog')
  const ownProject = useSessionUiStore((state) => worktreeTieOf({ id: sourceSessionId ?? '', directory }, state)?.projectDirectory)
  // For a source session that works in a worktree, the project this worktree is tied to comes
  // first, then the project handed in, then the session's own directory.
  const repository = normalizePath(ownProject ?? worktreeProjectDirectory ?? directory)
  // A repository whose state has not been read yet counts as none, so the worktree switch can
  // appear a little after the dialog opens.
  const isRepository = useGitStore((state) => state.directories.get(repository)?.isGitRepo === true)
  // A worktree would lie outside of an isolated space.
  const offersWorktree = isRepository && spaceIdOfDirectory(repository) === null && !isVSCodeWebView()

  const goal = useGoalOffer(directory, !isVSCodeWebView())
  /** What the user has written themselves stays. */
  const changeGoal = (isGoal: boolean) => {
    // Compares with the usual text of the state being left. Switching the goal on replaces the
    // untouched default text with the goal text; with one word altered, the text stays and just
    // the flag changes.
    const isUsual = wished.instructions === t(usualInstructions(!isGoal))
    change({ isGoal, ...(isUsual && { instructions: t(usualInstructions(isGoal)) }) })
  }

  // Brings in the state that `isRepository` waits for. A failed refresh is ignored, and the form
  // goes by what the store holds.
  useEffect(() => {
    refreshGitState(repository).catch(() => {})
  }, [repository])

  // The order of the spreads matters: the offered choice overrides the wished one, and both flags
  // are masked last. A wish for a worktree or a goal stays in `wished` while it can't be had, so
  // it takes effect again once the offer returns.
  const choices = {
    ...wished,
    ...choice,
    createWorktree: offersWorktree && wished.createWorktree,
    isGoal: goal.isOffered && goal.hasJudge && wished.isGoal,
  }
  const isBlank = !choices.instructions.trim()
  const canConfirm = Boolean(choice.providerID && choice.modelID) && !isBlank && !submitting

  // Runs in the capture phase, ahead of the focused field, so Ctrl+Enter or Cmd+Enter adds no line
  // break to the textarea. The key is swallowed even when nothing can be confirmed yet. An Enter
  // that belongs to an input method's composition passes through.
  function confirmByKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isImeComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    // This path doesn't go through the button, so its disabled state has to be checked here too.
    if (canConfirm) onConfirm(choices)
  }

  return (
    <fieldset disabled={submitting} className="flex min-w-0 flex-col gap-3" onKeyDownCapture={confirmByKey}>
      <SessionChoiceRows {...{ choice, variants, directory }} onChange={change} />
      <label className="flex flex-col gap-1.5">
        <span className="text-muted-foreground">{t('chat.messageBody.forkDialog.instructions.label')}</span>
        <Textarea
          dir="auto"
          rows={4}
          value={wished.instructions}
          placeholder={t('chat.messageBody.forkDialog.instructions.placeholder')}
          aria-invalid={isBlank || undefined}
          onChange={(event) => change({ instructions: event.target.value })}
        />
      </label>
      {offersWorktree && (
        <label className="flex w-fit items-center gap-2">
          <ToggleSwitch checked={wished.createWorktree} disabled={submitting} onCheckedChange={(on) => change({ createWorktree: on })} />
          {t('chat.messageBody.forkDialog.createWorktree')}
        </label>
      )}
      {goal.isOffered && (
        <label className="flex w-fit items-center gap-2">
          <ToggleSwitch checked={choices.isGoal} disabled={submitting || !goal.hasJudge} onCheckedChange={changeGoal} />
          <span>
            {t('chat.messageBody.forkDialog.goal')}
            {!goal.hasJudge && <span className="block text-meta text-muted-foreground">{t('chat.goal.button.noSmallModel')}</span>}
          </span>
        </label>
      )}
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={() => onOpenChange(false)}>
          {t('chat.messageBody.forkDialog.cancel')}
        </Button>
        <Button size="sm" disabled={!canConfirm} onClick={() => onConfirm(choices)}>
          {t(submitting ? 'chat.messageBody.forkDialog.sending' : 'chat.messageBody.forkDialog.send')}
        </Button>
      </DialogFooter>
    </fieldset>
  )
}
