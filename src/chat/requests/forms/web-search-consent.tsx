/*
 * Puts the choice about web search as a row of buttons, where a press sends the whole answer under
 * the form's one field key. The options come from `consent`; the step decides whether they get
 * translated labels and looks of their own. Sending, and the lock against a second answer, lie in
 * `useFormReply`, which needs the ref of the element that shows the question.
 */
import { useRef } from 'react'
import type { WebSearchChoiceForm } from '../../../config/catalogues/web-search-output'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import type { FormRequest } from '../../../runtime/opencode/records'
import type { ButtonVariant } from '../../../ui/button'
import { Spinner } from '../../../ui/spinner'
import { AnswerButton } from '../answer-button'
import { Announcement, AnswerRow } from '../request-frames'
import { useFormReply } from './use-form'

/**
 * By option value. An option that isn't listed still shows, with its own label and the `outline`
 * look.
 */
const knownChoices = new Map<string, { label: TranslationKey; variant: ButtonVariant }>([
  ['random', { label: 'chat.webSearchConsent.allow', variant: 'default' }],
  ['choose', { label: 'chat.webSearchConsent.choose', variant: 'secondary' }],
  ['off', { label: 'chat.webSearchConsent.turnOff', variant: 'outline' }],
])

/** The agent's question before its first web search, answered by one press. */
export function WebSearchConsentBody({ form, consent }: { form: FormRequest; consent: WebSearchChoiceForm }) {
  const { t } = useI18n()
  const ref = useRef<HTMLDivElement>(null)
  const { isReady, isSending, answer, dismiss } = useFormReply(form, ref)
  // The two differ on purpose: before the buttons are armed a press does nothing, yet they look as
  // usual. Only an answer on its way changes their look.
  const readiness = { isReady, looksReady: !isSending }
  const isChoice = consent.step === 'choice'
  const renderOption = ({ value, label }: (typeof consent.options)[number]) => {
    // Outside the choice step a value such as `random` has no special meaning, so the option keeps
    // its own label.
    const known = isChoice ? knownChoices.get(value) : undefined
    return (
      <AnswerButton key={value} variant={known?.variant ?? 'outline'} {...readiness} onPress={() => answer({ [consent.fieldKey]: value })}>
        {known ? t(known.label) : <bdi>{label}</bdi>}
      </AnswerButton>
    )
  }
  // `off` is an answer that is sent, unlike `dismiss`, but it stands with it among the refusals.
  const isRefusal = ({ value }: { value: string }) => isChoice && value === 'off'
  // In the choice step these are shown in reverse: `random`, `choose` puts `random` last, at the
  // end of the row.
  const others = consent.options.filter((option) => !isRefusal(option))
  return (
    <div ref={ref} className="flex flex-col gap-3 px-3 pb-3">
      <Announcement>{t('chat.formCard.announcement', { title: t('chat.webSearchConsent.title') })}</Announcement>
      <p>{t(isChoice ? 'chat.webSearchConsent.explanation' : 'chat.webSearchConsent.providerExplanation')}</p>
      <AnswerRow
        refusals={
          <>
            <AnswerButton variant="ghost" {...readiness} onPress={dismiss}>
              {t('chat.webSearchConsent.notNow')}
            </AnswerButton>
            {consent.options.filter(isRefusal).map(renderOption)}
          </>
        }
      >
        {isSending && <Spinner className="size-3.5" />}
        <div className="flex flex-wrap justify-end gap-2">
          {/* The first is the main one, and stands where other requests have theirs. */}
          {(isChoice ? others.toReversed() : others).map(renderOption)}
        </div>
      </AnswerRow>
      <p className="text-meta text-muted-foreground">{t('chat.webSearchConsent.settingsHint')}</p>
    </div>
  )
}
