import { useRef } from 'react'
import type { WebSearchChoiceForm } from '../../../config/catalogues/web-search-output'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import type { FormRequest } from '../../../runtime/opencode/records'
import type { ButtonVariant } from '../../../ui/button'
import { Spinner } from '../../../ui/spinner'
import { AnswerButton } from '../answer-button'
import { Announcement } from '../request-frames'
import { useFormReply } from './use-form'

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
  const isChoice = consent.step === 'choice'
  return (
    <div ref={ref} className="flex flex-col gap-3 px-3 pb-3">
      <Announcement>{t('chat.formCard.announcement', { title: t('chat.webSearchConsent.title') })}</Announcement>
      <p>{t(isChoice ? 'chat.webSearchConsent.explanation' : 'chat.webSearchConsent.providerExplanation')}</p>
      <div className="flex flex-wrap items-center gap-2">
        {consent.options.map(({ value, label }) => {
          const known = isChoice ? knownChoices.get(value) : undefined
          return (
            <AnswerButton
              key={value}
              variant={known?.variant ?? 'outline'}
              isReady={isReady}
              onPress={() => answer({ [consent.fieldKey]: value })}
            >
              {known ? t(known.label) : label}
            </AnswerButton>
          )
        })}
        <AnswerButton variant="ghost" isReady={isReady} onPress={dismiss}>{t('chat.webSearchConsent.notNow')}</AnswerButton>
        {isSending && <Spinner className="size-3.5" />}
      </div>
      <p className="text-meta text-muted-foreground">{t('chat.webSearchConsent.settingsHint')}</p>
    </div>
  )
}
