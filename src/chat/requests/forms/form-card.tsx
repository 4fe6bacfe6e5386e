/*
 * Shows a waiting form as a card with all its fields, buttons to submit or cancel, and buttons to
 * copy it. A form that is recognised as the choice of a web search gets the consent body instead.
 * The answers and the sending live in `useForm`, which `Fields` calls; the shared answer state,
 * kept by request id, makes the card vanish once the answer is sent, wherever it was given.
 */
import { useRef } from 'react'
import { readWebSearchChoiceForm } from '../../../config/catalogues/web-search-output'
import { useI18n } from '../../../i18n/i18n-provider'
import { questionOfForm } from '../../../lib/question-of-form'
import type { FormRequest } from '../../../runtime/opencode/records'
import { Icon } from '../../../ui/icons/icon'
import { Spinner } from '../../../ui/spinner'
import { AnswerButton } from '../answer-button'
import { useAnswerState } from '../answer-state'
import { Announcement, RequestCard } from '../request-frames'
import { FormCopyButtons } from './copy-buttons'
import { FormFieldInput } from './field-input'
import { handleFormKey, useForm } from './use-form'
import { WebSearchConsentBody } from './web-search-consent'

/** A form with all its fields at once. */
export function FormCard({ form }: { form: FormRequest }) {
  const { t } = useI18n()
  // The hooks stand before this return, as React needs them in the same order at each render.
  // While sending, or after a failure, the card stays; only "sent" removes it.
  if (useAnswerState(form.id) === 'sent' || form.fields.length === 0) return null
  const consent = readWebSearchChoiceForm(form)
  // A title of nothing but blanks counts as none.
  const title = consent ? t('chat.webSearchConsent.title') : form.title.trim() || t('chat.formCard.inputNeeded')
  return (
    <RequestCard
      icon={consent ? 'global' : 'question'}
      title={title}
      sessionId={form.sessionID}
      aside={!consent && <FormCopyButtons form={form} />}
    >
      {consent ? <WebSearchConsentBody form={form} consent={consent} /> : <Fields form={form} title={title} />}
    </RequestCard>
  )
}

/**
 * This is a component of its own so that `useForm` runs just for a form with ordinary fields: a
 * hook can't be called under a condition in `FormCard`.
 */
function Fields({ form, title }: { form: FormRequest; title: string }) {
  const { t } = useI18n()
  const ref = useRef<HTMLDivElement>(null)
  const control = useForm(form, ref)
  // `isReady` decides whether a press counts, while only `isSending` dims the buttons. A button
  // that isn't ready for another reason keeps its full look.
  const { shown, showsErrors, isComplete, isReady, isSending, submit, dismiss } = control
  // All fields are in view, so there is no next step: going on and submitting are the same here.
  return (
    <div ref={ref} className="flex flex-col gap-3 px-3 pb-3" onKeyDown={(event) => handleFormKey(event, { goOn: submit, submit })}>
      <Announcement>{t('chat.formCard.announcement', { title: questionOfForm(form) || title })}</Announcement>
      {shown.map((field) => (
        <FormFieldInput key={field.key} field={field} control={control} />
      ))}
      <div className="flex flex-wrap items-center gap-2">
        <AnswerButton isReady={isReady} looksReady={!isSending} onPress={submit}>
          {isSending ? <Spinner className="size-3.5" /> : <Icon name="check" className="size-3.5" />}
          {t('chat.formCard.submit')}
        </AnswerButton>
        <AnswerButton variant="ghost" isReady={isReady} looksReady={!isSending} onPress={dismiss}>
          {t('chat.formCard.cancel')}
        </AnswerButton>
        {showsErrors && !isComplete && <span className="text-meta text-error">{t('chat.formCard.missingRequired')}</span>}
      </div>
    </div>
  )
}
