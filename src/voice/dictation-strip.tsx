import { type MouseEvent, useCallback, useLayoutEffect, useRef } from 'react'
import type { Composer } from '../chat/composer/composer-types'
import { useHasLasted } from '../ui/has-lasted'
import { swallowHeldKey } from '../ui/deliberate-press'
import { usePanelFloats } from '../kit/panels/floating-panel'
import { StripButton, StripCloseButton } from '../kit/panels/strip-parts'
import { useI18n } from '../i18n/i18n-provider'
import { useUIStore } from '../shell/ui-store'
import { mergeClassNames } from '../ui/class-names'
import { Spinner } from '../ui/spinner'
import { type DictationState, isSpeaking } from './dictation-store'
import { describeProgress } from './dictation-status'

/** Most words are there sooner, and need no notice before. */
const noticeDelay = 500

const floating =
  'absolute -inset-x-px bottom-full z-20 pb-2 ' +
  // Between the composer and what the agent asks there has to be room for it.
  'below-panel:static below-panel:z-auto below-panel:p-2 below-panel:pb-0 '

/** As much as there was while somebody spoke, from the first moment on: what the agent asks doesn't move. */
const steady = '[@media(min-height:34rem)]:below-panel:min-h-29'

/** The words on their way into the text. They lie over the end of the chat, which stays where it is; a failure stays, and takes room. */
export function DictationStrip({ state, composer: { editor, target } }: { state: DictationState; composer: Composer }) {
  const { t } = useI18n()
  const { status, text, trouble, isSlow, isToBeSent, dictation } = state
  const hasFailed = status === 'failed'
  const fillsChat = !usePanelFloats()
  const isDue = useHasLasted(noticeDelay)
  const isShown = isDue || hasFailed
  useLayoutEffect(() => {
    if (!fillsChat || !isShown || !editor.current) return
    // The text has become lower.
    const { start, end } = editor.current.getSelection()
    editor.current.setSelection(start, end)
  }, [fillsChat, isShown, editor])
  // Above a new session's composer one sees where it will work. The room that was there while somebody spoke is kept.
  const isNewSession = !fillsChat && target.draftId !== null
  const inFlow = isShown || isNewSession ? 'shrink-0 p-2 pb-0' : 'absolute'
  const place = fillsChat ? inFlow : `${hasFailed || isNewSession ? inFlow : floating} ${steady}`
  // Where there is room for them, the words stay in sight. Only what is around them waits.
  const early = isNewSession ? '' : `opacity-0 ${fillsChat ? '' : 'below-panel:opacity-100'}`

  // Whoever has come by keyboard writes on when the strip goes, or the button that was pressed.
  const ref = useRef<HTMLDivElement>(null)
  const leave = useCallback(
    (strip: HTMLElement | null) => {
      if (strip?.querySelector(':focus-visible')) editor.current?.focus({ preventScroll: true })
    },
    [editor],
  )
  useLayoutEffect(() => {
    const strip = ref.current
    return () => leave(strip)
  }, [leave])
  function leaveButtons({ detail: clicks }: MouseEvent): void {
    if (clicks === 0) swallowHeldKey()
    leave(ref.current)
  }

  return (
    <div
      ref={ref}
      role="group"
      aria-label={t('chat.dictation.overlayAria')}
      data-dictation-strip
      inert={!isShown}
      className={mergeClassNames(place, !isShown && early)}
    >
      <div
        className={mergeClassNames(
          'rounded-xl border border-border-strong bg-elevated py-1.5 ps-3.5 pe-1.5',
          !isShown && 'border-transparent',
        )}
      >
        <div className={mergeClassNames('flex min-h-7 flex-wrap items-center gap-2 text-muted-foreground', !isShown && 'invisible')}>
          {!hasFailed && <Spinner className="size-3.5 shrink-0" />}
          <div className={mergeClassNames('min-w-0 flex-1', trouble ? 'basis-52' : 'basis-28')}>
            <DictationTrouble state={state} />
            {(!trouble || isToBeSent) && <p>{describeProgress(state, t)}</p>}
          </div>
          <div className="ms-auto flex flex-wrap items-center justify-end gap-2" onClickCapture={leaveButtons}>
            {text && (hasFailed || isSlow) && (
              <StripButton onClick={() => dictation.insertPart()}>{t('chat.dictation.insertPart')}</StripButton>
            )}
            {hasFailed && (
              <StripButton variant="outline" onClick={() => void dictation.retry()}>
                {t('common.tryAgain')}
              </StripButton>
            )}
            <StripCloseButton
              label={t('chat.dictation.discard')}
              className="size-6 pointer-coarse:size-touch"
              onClick={() => dictation.discard()}
            />
          </div>
        </div>
        {text && (
          // Turned round, a list stays at its end by itself.
          <div
            tabIndex={0}
            className={mergeClassNames(
              '-outline-offset-2 flex max-h-[5lh] flex-col-reverse overflow-y-auto pe-9.5 text-markdown text-muted-foreground',
              isNewSession && '[@media(max-height:34rem)]:hidden',
              hasFailed ? 'below-panel:hidden' : 'below-panel:max-h-12 [@media(max-height:34rem)]:below-panel:hidden',
            )}
          >
            <p dir="auto" className="whitespace-pre-wrap">
              {text}
            </p>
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
  return (
    trouble && (
      <p role="alert" className={`text-ui ${hasFailed ? 'text-error' : 'text-warning'}`}>
        {trouble} {t(isSpeaking(state) ? 'chat.dictation.goesOn' : 'chat.dictation.kept')}{' '}
        {trouble !== t('chat.dictation.trouble.connection') && (
          <button type="button" className="underline" onClick={() => useUIStore.getState().requestSettingsJump('voice', 'voice.writer')}>
            {t('chat.messageBody.tts.setUp')}
          </button>
        )}
      </p>
    )
  )
}
