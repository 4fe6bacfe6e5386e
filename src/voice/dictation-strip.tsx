import { useEffect, useState } from 'react'
import { usePanelFloats } from '../chat/requests/floating-panel'
import { StripButton, StripCloseButton } from '../chat/strips/strip-parts'
import { useI18n } from '../i18n/i18n-provider'
import { useUIStore } from '../shell/ui-store'
import { Spinner } from '../ui/spinner'
import { type DictationState, isSpeaking } from './dictation-store'
import { describeProgress } from './dictation-status'

/** Most words are there sooner, and need no notice before. */
const noticeDelay = 500

const floating = 'absolute -inset-x-px bottom-full z-20 pb-2 '
  // Between the composer and what the agent asks there has to be room for it.
  + 'in-[[data-composer-bound]:has([data-composer-panel])]:static in-[[data-composer-bound]:has([data-composer-panel])]:p-2 '
  + 'in-[[data-composer-bound]:has([data-composer-panel])]:pb-0'

/** The words on their way into the text. They lie over the end of the chat, which stays where it is; a failure stays, and takes room. */
export function DictationStrip({ state }: { state: DictationState }) {
  const { t } = useI18n()
  const { status, text, trouble, isSlow, isToBeSent, dictation } = state
  const hasFailed = status === 'failed'
  const floats = usePanelFloats() && !hasFailed
  const [isDue, setDue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), noticeDelay)
    return () => clearTimeout(timer)
  }, [])
  const place = floats ? floating : 'shrink-0 p-2 pb-0'
  return (
    <div
      role="group"
      aria-label={t('chat.dictation.overlayAria')}
      inert={!isDue && !hasFailed}
      className={isDue || hasFailed ? place : 'absolute bottom-full opacity-0'}
    >
      <div className="rounded-xl border border-border-strong bg-elevated py-1.5 ps-3.5 pe-1.5">
        <div className="flex min-h-7 flex-wrap items-center gap-2 text-muted-foreground">
          {!hasFailed && <Spinner className="size-3.5 shrink-0" />}
          <div className="min-w-0 flex-1 basis-52">
            <DictationTrouble state={state} />
            {(!trouble || isToBeSent) && <p className="truncate">{describeProgress(state, t)}</p>}
          </div>
          <div className="ms-auto flex shrink-0 items-center gap-2">
            {text && (hasFailed || isSlow) && <StripButton onClick={() => dictation.insertPart()}>{t('chat.dictation.insertPart')}</StripButton>}
            {hasFailed && <StripButton variant="outline" onClick={() => void dictation.retry()}>{t('common.tryAgain')}</StripButton>}
            <StripCloseButton label={t('chat.dictation.discard')} className="size-6 pointer-coarse:size-touch" onClick={() => dictation.discard()} />
          </div>
        </div>
        {text && (
          // Turned round, a list stays at its end by itself.
          <div tabIndex={0} className="-outline-offset-2 flex max-h-[5lh] flex-col-reverse overflow-y-auto pe-9.5 text-markdown text-muted-foreground">
            <p className="whitespace-pre-wrap">{text}</p>
          </div>
        )}
      </div>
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
      {trouble} {t(isSpeaking(state) ? 'chat.dictation.goesOn' : 'chat.dictation.kept')}{' '}
      {trouble !== t('chat.dictation.trouble.connection') && (
        <button type="button" className="underline" onClick={() => useUIStore.getState().requestSettingsJump('voice', 'voice.writer')}>
          {t('chat.messageBody.tts.setUp')}
        </button>
      )}
    </p>
  )
}
