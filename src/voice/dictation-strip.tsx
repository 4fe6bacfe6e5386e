import { StripButton, StripCloseButton } from '../chat/strips/strip-parts'
import { useI18n } from '../i18n/i18n-provider'
import { useUIStore } from '../shell/ui-store'
import { Spinner } from '../ui/spinner'
import { type DictationState, isSpeaking } from './dictation-store'

/** Above the text that the words are to come into. They look as they will look there. */
export function DictationStrip({ state }: { state: DictationState }) {
  const { t } = useI18n()
  const { status, text, trouble, downloaded, isSlow, isToBeSent, isAfterShell, dictation } = state
  const hasFailed = status === 'failed'
  const written = t(isAfterShell ? 'chat.dictation.afterShell' : 'chat.dictation.processing')
  const progress = downloaded === null ? written : t('chat.dictation.downloadingModel', { percent: downloaded })
  return (
    <div role="group" aria-label={t('chat.dictation.overlayAria')} className="shrink-0 ps-3.5 pe-1.5 pt-1.5">
      <div className={`flex min-h-7 items-center gap-2 text-muted-foreground ${hasFailed ? 'flex-wrap' : ''}`}>
        {!hasFailed && <Spinner className="size-3.5 shrink-0" />}
        <div className="min-w-0 flex-1 basis-52">
          <DictationTrouble state={state} />
          {(!trouble || isToBeSent) && <p role="status" className="truncate">{isToBeSent ? t('chat.dictation.toBeSent') : progress}</p>}
        </div>
        <div className="ms-auto flex shrink-0 items-center gap-2">
          {text && (hasFailed || isSlow) && <StripButton onClick={() => dictation.insertPart()}>{t('chat.dictation.insertPart')}</StripButton>}
          {hasFailed && <StripButton variant="outline" onClick={() => void dictation.retry()}>{t('common.tryAgain')}</StripButton>}
          <StripCloseButton label={t('chat.dictation.discard')} onClick={() => dictation.discard()} />
        </div>
      </div>
      {text && (
        // Turned round, a list stays at its end by itself.
        <div className="flex max-h-[5lh] flex-col-reverse overflow-y-auto pe-9.5 text-markdown text-muted-foreground">
          <p className="whitespace-pre-wrap">{text}</p>
        </div>
      )}
    </div>
  )
}

/** What is wrong, what becomes of the recording, and the way to the settings where they can help. */
export function DictationTrouble({ state }: { state: DictationState }) {
  const { t } = useI18n()
  const { trouble } = state
  const hasFailed = state.status === 'failed'
  return trouble && (
    <p role="alert" className={`text-ui ${hasFailed ? 'text-error' : 'text-warning'}`}>
      {trouble} {isSpeaking(state) && t('chat.dictation.goesOn')}{hasFailed && t('chat.dictation.kept')}{' '}
      {trouble !== t('chat.dictation.trouble.connection') && (
        <button type="button" className="underline" onClick={() => useUIStore.getState().requestSettingsJump('voice', 'voice.writer')}>
          {t('chat.messageBody.tts.setUp')}
        </button>
      )}
    </p>
  )
}
