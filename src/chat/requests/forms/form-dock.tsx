/*
 * Shows the first waiting form in the dock, one field at a time, with dots and buttons to move
 * between the fields. `useForm` owns the answers and the step; this code decides what "next"
 * means, moves the focus along with the step and folds the dock. A form that is recognised as the
 * choice of a web search takes a short way with its own body and no steps. `Footer` draws the
 * buttons from the same control.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { readWebSearchChoiceForm } from '../../../config/catalogues/web-search-output'
import { useI18n } from '../../../i18n/i18n-provider'
import type { FormRequest } from '../../../runtime/opencode/records'
import { questionOfForm } from '../../../lib/question-of-form'
import { useChatActions } from '../../../sessions/chat-scope'
import { useUIStore } from '../../../shell/ui-store'
import { useNewRequestEffect } from '../../../sync/sync-hooks'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { Spinner } from '../../../ui/spinner'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { AnswerButton } from '../answer-button'
import { panelColumnClasses } from '../../../kit/panels/floating-panel'
import { useCollapsed } from '../gives-way'
import {
  Announcement,
  AnswerRow,
  DockAside,
  DockBody,
  DockPanel,
  DockProgress,
  DockToggle,
  RequestContent,
  RequestTitle,
  StepDots,
} from '../request-frames'
import { FormCopyButtons } from './copy-buttons'
import { findFieldProblem } from './field-checks'
import { FormFieldInput } from './field-input'
import { formFieldAnswer, stateOf } from './form-fields'
import { type FormControl, handleFormKey, useForm } from './use-form'
import { WebSearchConsentBody } from './web-search-consent'

type FormDockProps = {
  form: FormRequest
  /** All that wait, the shown one first. */
  forms: readonly FormRequest[]
  /** How many requests come after it. */
  others: number
  /**
   * While true the dock takes little room: the consent body isn't drawn, and a new request arrives
   * folded.
   */
  givesWay: boolean
}

export function FormDock(props: FormDockProps) {
  const { t } = useI18n()
  const consent = readWebSearchChoiceForm(props.form)
  // The stepping panel is a separate component, so its hooks don't run for a consent form and this
  // early return breaks no order of hooks.
  if (!consent) return <FormDockPanel {...props} />
  const title = t('chat.webSearchConsent.title')
  const header = (
    <div className="flex min-h-7 items-center gap-2 px-1.5">
      <RequestTitle icon="global" title={title} sessionId={props.form.sessionID} />
    </div>
  )
  return (
    <DockPanel header={header} compact={props.givesWay} ariaLabel={title}>
      {!props.givesWay && <WebSearchConsentBody form={props.form} consent={consent} />}
    </DockPanel>
  )
}

/** One field a step. */
function FormDockPanel({ form, forms, others, givesWay }: FormDockProps) {
  const { t } = useI18n()
  const ref = useRef<HTMLDivElement>(null)
  const control = useForm(form, ref)
  const { shown, values, step, goTo, submit, updateValue } = control
  const [collapsed, setCollapsed] = useCollapsed(givesWay)
  // When another request arrives, a dock that the user had folded opens again, unless it has to
  // give way. The ids are memoised so that the effect gets the same array as long as `forms` is
  // the same.
  useNewRequestEffect(
    useMemo(() => forms.map(({ id }) => id), [forms]),
    () => setCollapsed(givesWay),
  )
  const title = form.title.trim() || t('chat.formCard.inputNeeded')
  // Undefined when no field is shown at this step, hence the `field?.` from here on.
  const field = shown[step]

  // A link has nothing to fill in, so reaching its step counts as having seen it.
  const unseenLink = field?.type === 'external' && !stateOf(values, field.key).acknowledged ? field.key : null
  // Without a list of dependencies this runs after each render, but it does something only while
  // `unseenLink` is set. The update makes that null, so it doesn't go round in circles.
  useEffect(() => {
    if (unseenLink) updateValue(unseenLink, { acknowledged: true })
  })

  // Focus in the form goes along to the next field. Focus in the composer, or on the dots, stays there.
  const shownKey = useRef(field?.key)
  // A layout effect runs when the new field is in the document but before the browser paints, so
  // the focus isn't seen to jump.
  useLayoutEffect(() => {
    // Only a change of field moves the focus. On the first run both keys are equal, so a form that
    // appears takes no focus here.
    if (shownKey.current === field?.key) return
    shownKey.current = field?.key
    // The search for the focus covers the whole dock with its header, not just the part below
    // `ref`.
    const dock = ref.current?.closest('[data-request-dock]')
    if (!dock?.contains(document.activeElement) || document.activeElement?.role === 'tab') return
    const find = (selector: string) => ref.current?.querySelector<HTMLElement>(selector)
    // The checked radio comes first because the arrows go on from where the focus is, and entering
    // at another one would lose the place. A link has neither input nor text area, so the focus
    // goes to the main button.
    const first = find('input[type="radio"]:checked') ?? find('input, textarea') ?? find('[data-form-submit]')
    first?.focus()
  }, [field?.key])

  function goOn(): void {
    // An answer that can't be right is best mended at once, as is one that was begun. One that is still missing may come later.
    const hasBegun = field && (formFieldAnswer(field, values) !== undefined || stateOf(values, field.key).custom)
    // With a pattern for digits, "1a" keeps the user at this step, while an empty required field
    // lets them go on. "Other" ticked without a text has no answer yet but counts as begun, so it
    // is held back too.
    if (hasBegun && findFieldProblem(field, values)) goTo(step, true)
    else if (step < shown.length - 1) goTo(step + 1, false)
    else submit()
  }

  const { focusInput } = useChatActions()
  // A key of one character is one that types something; "Enter" and "Tab" have longer names and go
  // on to the form. With Ctrl or Meta held it is a shortcut, such as copying. A folded dock
  // handles no form keys, as its fields can't be seen.
  const onKeyDown = (event: KeyboardEvent) => {
    // Once the answers are on their way the fields take nothing more: the next words are for the agent.
    if (control.isSending && isTextEntryTarget(event.target) && event.key.length === 1 && !event.ctrlKey && !event.metaKey) focusInput()
    else if (!collapsed) handleFormKey(event, { goOn, submit })
  }

  // Steps count from 0 and people from 1, so the first field without a title is announced as
  // question 1.
  const steps = shown.map((one, index) => ({
    label: t('chat.formDock.stepAria', {
      index: index + 1,
      title: one.title?.trim() || t('chat.questionCard.questionFallback', { index: index + 1 }),
    }),
  }))
  const header = (
    <>
      <DockToggle
        collapsed={collapsed}
        label={t(collapsed ? 'chat.formDock.expandAria' : 'chat.formDock.collapseAria')}
        onToggle={() => setCollapsed(!collapsed)}
      >
        <RequestTitle icon="question" title={title} sessionId={form.sessionID} />
        <DockProgress current={step + 1} total={shown.length} />
      </DockToggle>
      {!collapsed && (
        <DockAside>
          <StepDots steps={steps} current={step} onSelect={(index) => goTo(index)} />
          <span className="ms-auto shrink-0 px-1 text-meta text-muted-foreground">
            {others > 0 && <bdi>{t('chat.formDock.waiting', { count: others })}</bdi>}
          </span>
          <FormCopyButtons form={form} />
        </DockAside>
      )}
    </>
  )
  // Folding only hides the body, so the fields stay mounted. The key by field does the opposite
  // between steps: each field starts with fresh elements and takes over no caret or scroll
  // position from the one before.
  return (
    <DockPanel header={header} compact={collapsed} ariaLabel={title} isAnswered={control.isSending} onKeyDown={onKeyDown}>
      <Announcement>{t('chat.formCard.announcement', { title: questionOfForm(form) || title })}</Announcement>
      <div ref={ref} hidden={collapsed} className={panelColumnClasses}>
        <RequestContent key={field?.key}>
          <DockBody label={title}>
            {field && <FormFieldInput field={field} control={control} />}
            {field?.type === 'external' && <p className="text-meta text-muted-foreground">{t('chat.formDock.linkInfo')}</p>}
          </DockBody>
        </RequestContent>
        <Footer control={control} onNext={goOn} />
      </div>
    </DockPanel>
  )
}

/**
 * The main button has two rules. As "next" it works unless an answer is being sent, and `isStep`
 * lets quick presses through; as "submit" it needs the whole form to be ready, and a double click
 * counts once.
 */
function Footer({ control, onNext }: { control: FormControl; onNext(): void }) {
  const { t } = useI18n()
  const { shown, step, showsErrors, isComplete, isReady, isSending, goTo, submit, dismiss } = control
  const size = useUIStore((state) => (state.isMobile ? 'touch' : 'sm'))
  // With three fields step 2 is the last. The `>=` also covers a form that shows no field: 0 is
  // not below -1, so the button submits.
  const isLast = step >= shown.length - 1
  // At the first field the button goes away, and would take the focus with it.
  const goBack = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // The dock itself holds the focus for a moment. The layout effect then still finds it inside
    // the dock and hands it to the field of the step before.
    currentTarget.closest<HTMLElement>('[data-request-dock]')?.focus()
    goTo(step - 1)
  }
  return (
    <>
      {!isComplete && showsErrors && <p className="px-3 pt-2 text-end text-meta text-error">{t('chat.formCard.missingRequired')}</p>}
      <AnswerRow
        className="px-3 pt-2 pb-3"
        refusals={
          <AnswerButton variant="ghost" isReady={isReady} looksReady={!isSending} onPress={dismiss}>
            {t('chat.questionCard.dismiss')}
          </AnswerButton>
        }
      >
        {step > 0 && (
          <Button variant="secondary" size={size} disabled={isSending} className="pointer-coarse:min-h-touch" onClick={goBack}>
            {t('chat.formDock.back')}
          </Button>
        )}
        {/* "Next" and "submit" are the same button, so that it keeps the focus on the way to the last step. */}
        <AnswerButton
          data-form-submit=""
          isReady={isLast ? isReady : !isSending}
          looksReady={!isSending}
          isStep={!isLast}
          onPress={isLast ? submit : onNext}
        >
          {isLast && (isSending ? <Spinner className="size-3.5" /> : <Icon name="check" className="size-3.5" />)}
          {t(isLast ? 'chat.formCard.submit' : 'chat.questionCard.next')}
        </AnswerButton>
      </AnswerRow>
    </>
  )
}
