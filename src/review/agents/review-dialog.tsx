/*
 * Asks for the reviewer's model and two options, then hands them to `startReviewFlow`. The outer
 * dialog owns the submitting state because both parts need it: the dialog refuses to close
 * meanwhile, and the form locks its fields. A start by button and one by key go through the same
 * function, which holds the guards. The dialog closes after a success and stays open, with its
 * choices, after a failure.
 */
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { readFirstWish, SessionChoiceRows, useOfferedChoice } from '../../kit/pickers/session-choice-rows'
import { useI18n } from '../../i18n/i18n-provider'
import { describeFailure } from '../../sessions/describe-failure'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { isSendRefusedIn } from '../../shell/chat/send-checks'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { toast } from '../../ui/toast'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { startReviewFlow } from './start-review'

type ReviewFlowDialogProps = {
  open: boolean
  onOpenChange: (open: boolean) => void
  /** Whose work is reviewed. */
  sessionId: string
  /** Where it works, unless the session itself says. */
  projectDirectory: string
}

/** Asks who shall review the work of a session, and how. */
export function ReviewFlowDialog({ open, onOpenChange, ...props }: ReviewFlowDialogProps) {
  const { t } = useI18n()
  // Kept here and not in the form, since the dialog's own close handler has to read it.
  const [isSubmitting, setSubmitting] = useState(false)
  return (
    <Dialog open={open} onOpenChange={(next) => !isSubmitting && onOpenChange(next)}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('diffView.reviewDialog.title')}</DialogTitle>
          <DialogDescription>{t('diffView.reviewDialog.description')}</DialogDescription>
        </DialogHeader>
        <ReviewForm {...props} isSubmitting={isSubmitting} onSubmittingChange={setSubmitting} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

type ReviewFormProps = Pick<ReviewFlowDialogProps, 'sessionId' | 'projectDirectory'> & {
  isSubmitting: boolean
  onSubmittingChange: (isSubmitting: boolean) => void
  onClose: () => void
}

function ReviewForm({ sessionId, projectDirectory, isSubmitting, onSubmittingChange, onClose }: ReviewFormProps) {
  const { t } = useI18n()
  const directory = getDirectoryForSession(sessionId) ?? projectDirectory
  // What the user wishes for, read once when the form is mounted. What is shown and sent is
  // `choice`, which `useOfferedChoice` derives from it for this directory. Changes are merged into
  // the wish, so picking one part keeps the others.
  const [wished, setWished] = useState(() => readFirstWish(sessionId))
  const [generateHandoff, setGenerateHandoff] = useState(true)
  const [autoReview, setAutoReview] = useState(false)
  const { choice, variants } = useOfferedChoice(wished, directory, 'reviewFlowDialog')
  // Without both a provider and a model there is nobody to ask, and the button stays disabled.
  const canStart = Boolean(choice.providerID && choice.modelID) && !isSubmitting
  // The state may be a moment late for a second press.
  const isStarted = useRef(false)

  async function start(): Promise<void> {
    // Two presses before the next render would both find `isSubmitting` false. The ref changes at
    // once, so the second one stops here. The key also needs this check, as it doesn't pass
    // through the disabled button.
    if (!canStart || isStarted.current) return
    // The session itself is written to, with the model that it has.
    if ((generateHandoff || autoReview) && isSendRefusedIn({ directory, sessionId })) return
    // Set after the checks, so a refused start leaves the form usable, and with no await in
    // between, so no second start can slip through.
    isStarted.current = true
    onSubmittingChange(true)
    const { providerID, modelID, variant, agent } = choice
    try {
      // An empty variant or agent is left out as a key instead of being passed as undefined.
      await startReviewFlow(sessionId, directory, {
        choice: { providerID, modelID, ...(variant && { variant }), ...(agent && { agent }) },
        generateHandoff,
        autoReview,
      })
      // Goes straight to `onOpenChange(false)`, past the dialog's guard, which would still refuse
      // because submitting hasn't been reset yet.
      onClose()
    } catch (error) {
      console.error('[review-flow] failed to start review flow', error)
      toast.error(t('diffView.reviewDialog.toast.startFailed'), { description: describeFailure(error) })
    }
    // Runs after success and failure alike, because the catch above doesn't rethrow. Without it, a
    // failed start couldn't be tried again.
    isStarted.current = false
    onSubmittingChange(false)
  }

  // The dialog itself has the focus at first, none of its fields.
  const startByKey = useEffectEvent((event: KeyboardEvent) => {
    // Ctrl or Cmd with Enter starts. An Enter that belongs to an input method's composition is
    // left alone.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.isComposing) return
    event.preventDefault()
    // Since the listener sits on the window in the capture phase, this keeps the key from reaching
    // any element below.
    event.stopPropagation()
    void start()
  })
  // Registered once per mount. The effect event still sees the latest choice and switches, so they
  // needn't be dependencies.
  useEffect(() => {
    const listen = (event: KeyboardEvent) => startByKey(event)
    window.addEventListener('keydown', listen, { capture: true })
    // `capture` has to match the registration, or the listener would not be removed.
    return () => window.removeEventListener('keydown', listen, { capture: true })
  }, [])

  // A disabled fieldset disables the form controls inside it, Cancel included, so nothing can be
  // changed while the review starts.
  return (
    <fieldset disabled={isSubmitting} className="flex min-w-0 flex-col gap-3">
      <Switch
        label={t('diffView.reviewDialog.generateHandoff')}
        hint={t('diffView.reviewDialog.generateHandoffHint')}
        isOn={generateHandoff}
        onChange={setGenerateHandoff}
      />
      <Switch
        label={t('diffView.reviewDialog.autoReview')}
        hint={t('diffView.reviewDialog.autoReviewHint')}
        isOn={autoReview}
        onChange={setAutoReview}
      />
      <SessionChoiceRows {...{ choice, variants, directory }} onChange={(change) => setWished((held) => ({ ...held, ...change }))} />
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={onClose}>
          {t('diffView.reviewDialog.actions.cancel')}
        </Button>
        <Button size="sm" disabled={!canStart} onClick={() => void start()}>
          {t(isSubmitting ? 'diffView.reviewDialog.actions.starting' : 'diffView.reviewDialog.actions.start')}
        </Button>
      </DialogFooter>
    </fieldset>
  )
}

function Switch({ label, hint, isOn, onChange }: { label: string; hint: string; isOn: boolean; onChange: (isOn: boolean) => void }) {
  // Ties the toggle's accessible name to the label alone; otherwise the hint in the same `label`
  // element could become part of it.
  const id = useId()
  return (
    <label className="flex items-start justify-between gap-4">
      <span className="min-w-0">
        <span id={id}>{label}</span>
        <span className="block text-meta text-muted-foreground">{hint}</span>
      </span>
      <ToggleSwitch aria-labelledby={id} checked={isOn} onCheckedChange={onChange} />
    </label>
  )
}
