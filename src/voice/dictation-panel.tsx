import {
  type KeyboardEvent as KeyPress, type RefObject, useCallback, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore,
} from 'react'
import { flushSync } from 'react-dom'
import type { Composer } from '../chat/composer/composer-types'
import { doesEnterSend } from '../chat/composer/intake/composer-keys'
import { useI18n } from '../i18n/i18n-provider'
import { useDeviceInfo } from '../runtime/platform'
import { enterComposerField } from '../shell/composer-fields'
import { isShortcutGuardActive } from '../shell/shortcuts/shortcut-guard'
import { useUIStore } from '../shell/ui-store'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { IconButton } from '../ui/icon-button'
import { isImeComposing } from '../ui/ime-composing'
import { Spinner } from '../ui/spinner'
import { Textarea } from '../ui/textarea'
import type { Dictation } from './dictation'
import type { DictationState } from './dictation-store'
import { DictationLevelMeter } from './level-meter'

type PanelProps = { state: DictationState; composer: Composer }

/** Lies over the composer, and grows upwards with the words. */
export function DictationPanel({ state, composer }: PanelProps) {
  const { t } = useI18n()
  const { status, text, typed, typedNext, trouble, isSilent, downloaded, dictation } = state
  const [isWriting, setWriting] = useState(typed !== '' || typedNext !== '')
  const panelRef = useRef<HTMLDivElement>(null)
  const wordsRef = useRef<HTMLDivElement>(null)
  const fieldRef = useRef<HTMLTextAreaElement>(null)
  useCoveredComposer(panelRef, composer, isWriting)
  useRoomBelowQuestions(panelRef, wordsRef)
  const canWrite = status === 'uploading' || status === 'failed'
  /** In the composer, or behind the words that come in a moment. */
  const turnToWriting = () => {
    if (!canWrite) return false
    const isFree = flushSync(() => {
      setWriting(true)
      return dictation.stepAside()
    })
    // A phone brings up its keyboard.
    const field = isFree ? composer.editor : fieldRef
    field.current?.focus({ preventScroll: true })
    return true
  }
  useDictationKeys(panelRef, state, turnToWriting)
  // A field that goes away while an input method composes may not tell its end.
  useEffect(() => () => dictation.releaseWords(), [dictation])
  const typeAtEnd = (text: string) => {
    if (!text || !turnToWriting()) return
    const field = fieldRef.current
    if (field) dictation.write(field.value + text)
    else composer.editor.current?.insertText(text)
  }
  useTypingElsewhere(panelRef, fieldRef, typeAtEnd)
  const statusLine = downloaded !== null && status !== 'failed' ? t('chat.dictation.downloadingModel', { percent: downloaded }) : {
    preparing: t('chat.dictation.preparing'),
    recording: t(isSilent ? 'chat.dictation.silent' : 'chat.dictation.listening'),
    uploading: t('chat.dictation.processing'),
    failed: '',
  }[status]
  const consequence = { preparing: '', recording: t('chat.dictation.goesOn'), uploading: '', failed: t('chat.dictation.kept') }[status]
  return (
    <div
      ref={panelRef}
      role="dialog"
      tabIndex={-1}
      data-covers-chat-input
      aria-label={t('chat.dictation.overlayAria')}
      onPaste={(event) => {
        if (event.target instanceof HTMLTextAreaElement) return
        event.preventDefault()
        typeAtEnd(event.clipboardData.getData('text/plain'))
      }}
      className={mergeClassNames(
        'mv-dictation-overlay absolute -inset-x-px -bottom-px z-30 flex max-h-[min(28rem,60dvh)] min-h-[calc(100%+2px)] flex-col',
        'rounded-xl border border-border-strong bg-elevated outline-none',
        // What the agent asks meanwhile stands above the composer, and stays in view.
        'in-[[data-composer-bound]:has([data-composer-panel])]:max-h-[calc(100%+2px)]',
      )}
    >
      {/* Turned round, a list stays at its end by itself. Keys do the same as the click. */}
      <div
        className={mergeClassNames('flex min-h-0 flex-1 flex-col-reverse overflow-y-auto px-3.5 pt-3 pb-1', canWrite && 'cursor-text')}
        onClick={({ target }) => {
          const isSelecting = getSelection()?.isCollapsed === false
          if (!isSelecting && !(target as Element).closest('button, textarea')) turnToWriting()
        }}
      >
        <div ref={wordsRef} className="mb-auto text-markdown">
          {text && <p className="whitespace-pre-wrap">{text}</p>}
          {dictation.isSending && typed && <p className="whitespace-pre-wrap">{typed}</p>}
          {isWriting && (
            <Textarea
              ref={fieldRef}
              simple
              rows={1}
              aria-label={t('chat.chatInput.label')}
              className="text-markdown"
              value={dictation.isSending ? typedNext : typed}
              onChange={({ target }) => dictation.write(target.value)}
              onKeyDown={(event) => sendByEnter(event, dictation)}
              onCompositionStart={() => dictation.holdWords()}
              onCompositionEnd={() => dictation.releaseWords()}
            />
          )}
          <p role="status" className={mergeClassNames('text-muted-foreground', text && (status === 'recording' && !isSilent ? 'sr-only' : 'text-meta'))}>{statusLine}</p>
          {(trouble || status === 'failed') && (
            <p role="alert" className={mergeClassNames('text-ui', status === 'failed' ? 'text-error' : 'text-warning')}>
              {trouble} {consequence}{' '}
              {trouble && trouble !== t('chat.dictation.trouble.connection') && (
                <button type="button" className="underline" onClick={() => useUIStore.getState().requestSettingsJump('voice', 'voice.writer')}>
                  {t('chat.messageBody.tts.setUp')}
                </button>
              )}
            </p>
          )}
        </div>
      </div>
      <div className="flex shrink-0 items-center gap-2 px-3.5 pt-1.5 pb-2">
        {status === 'recording' && <Recording dictation={dictation} />}
        {status === 'uploading' && <Spinner className="text-muted-foreground" />}
        <div className="ms-auto flex shrink-0 items-center gap-1.5"><Actions state={state} /></div>
      </div>
    </div>
  )
}

/** What is written while the words are awaited is sent as it would be in the composer, with them. */
function sendByEnter(event: KeyPress, dictation: Dictation): void {
  if (event.key !== 'Enter' || isImeComposing(event) || !doesEnterSend(event, { ...useUIStore.getState(), isExpanded: false })) return
  event.preventDefault()
  if (!event.repeat) dictation.sendWithTyped()
}

function Recording({ dictation }: { dictation: Dictation }) {
  const listen = useCallback((onChange: () => void) => {
    dictation.levels.add(onChange)
    return () => void dictation.levels.delete(onChange)
  }, [dictation])
  const seconds = useSyncExternalStore(listen, () => dictation.seconds)
  return (
    <>
      <span className={mergeClassNames('size-2 shrink-0 rounded-full bg-error', seconds % 2 === 1 && 'waiting-dim')} />
      <DictationLevelMeter dictation={dictation} className="h-4 min-w-0 flex-1 text-muted-foreground" />
      <span className="text-meta text-muted-foreground tabular-nums">{Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}</span>
    </>
  )
}

/** They are pressed while walking, too. */
const touchSize = 'pointer-coarse:size-touch'

function Actions({ state: { status, text, typed, isUnderWay, isSlow, dictation } }: { state: DictationState }) {
  const { t } = useI18n()
  const insertPart = text && (
    <Button variant="ghost" size="sm" className="pointer-coarse:h-touch" onClick={() => dictation.insertPart()}>{t('chat.dictation.insertPart')}</Button>
  )
  if (status === 'failed') {
    return (
      <>
        <IconButton icon="delete-bin" label={t('chat.dictation.discard')} className={touchSize} onClick={() => dictation.discard()} />
        {insertPart}
        <Button size="sm" className="pointer-coarse:h-touch" onClick={() => void dictation.retry()}>{t('common.tryAgain')}</Button>
      </>
    )
  }
  // None takes the place of another: a second click would press it. The first one was perhaps on the microphone that lies below.
  const isOff = status !== 'recording' || !isUnderWay
  // On a phone Enter begins a new line.
  const hasTyped = status === 'uploading' && !dictation.isSending && typed.trim() !== ''
  return (
    <>
      {status === 'uploading' && isSlow && insertPart}
      <IconButton icon="close" label={t('chat.dictation.cancel')} className={touchSize} onClick={() => dictation.discard()} />
      <IconButton icon="check" label={t('chat.dictation.insert')} disabled={isOff} className={touchSize} onClick={() => void dictation.finish('insert')} />
      <IconButton
        variant="default"
        icon="arrow-up"
        label={t('chat.dictation.insertAndSend')}
        disabled={isOff && !hasTyped}
        className={`size-7.5 rounded-lg ${touchSize}`}
        onClick={() => (hasTyped ? dictation.sendWithTyped() : void dictation.finish('insertAndSend'))}
      />
    </>
  )
}

/** What lies below takes no keys: Enter would send the draft without the words that are still on their way. */
function useCoveredComposer(panelRef: RefObject<HTMLElement | null>, { editor }: Composer, isWriting: boolean): void {
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const returnFocus = useEffectEvent(() => {
    // On a phone the keyboard would come up over the words, unless it is there.
    if (!hasTouchOnlyPointer || isWriting) editor.current?.focus({ preventScroll: true })
  })
  useEffect(() => {
    const panel = panelRef.current
    const card = panel?.parentElement
    if (!panel || !card) return undefined
    const isFree = () => document.activeElement === document.body || card.contains(document.activeElement)
    const hadFocus = isFree()
    const covered = [...card.children].filter((child): child is HTMLElement => child !== panel && child instanceof HTMLElement)
    for (const element of covered) element.inert = true
    if (hadFocus) panel.focus({ preventScroll: true })
    return () => {
      const isLeftAlone = isFree()
      for (const element of covered) element.inert = false
      if (isLeftAlone) returnFocus()
    }
  }, [panelRef])
}

/** Keys and pastes that nothing else takes come here, as they would to the composer, and not to that of another chat. */
function useTypingElsewhere(
  panelRef: RefObject<HTMLElement | null>,
  fieldRef: RefObject<HTMLElement | null>,
  onType: (text: string) => void,
): void {
  const typeAtEnd = useEffectEvent(onType)
  useEffect(() => {
    const panel = panelRef.current
    if (!panel) return
    const focusAtEnd = () => (fieldRef.current ?? panel).focus({ preventScroll: true })
    enterComposerField(panel, { isEditable: () => true, focusAtEnd, typeAtEnd: (text) => typeAtEnd(text) })
  }, [panelRef, fieldRef])
}

/** What the agent asks stands above the composer. There the composer grows with the words, and nothing lies over the question. */
function useRoomBelowQuestions(panelRef: RefObject<HTMLElement | null>, wordsRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const [panel, words] = [panelRef.current, wordsRef.current]
    const [card, frame] = [panel?.parentElement, words?.parentElement]
    if (!panel || !words || !card || !frame) return undefined
    const fit = new ResizeObserver(() => {
      const isBelowQuestion = card.closest('[data-composer-bound]')?.querySelector('[data-composer-panel]')
      const { paddingTop, paddingBottom } = getComputedStyle(frame)
      const height = panel.offsetHeight - frame.offsetHeight + words.offsetHeight + parseFloat(paddingTop) + parseFloat(paddingBottom)
      card.style.minHeight = isBelowQuestion ? `min(${height}px, 30dvh)` : ''
    })
    fit.observe(panel)
    fit.observe(words)
    return () => {
      fit.disconnect()
      card.style.minHeight = ''
    }
  }, [panelRef, wordsRef])
}

/** Enter inserts and Escape cancels, unless the keys go to something else: a question of the agent, a menu, another chat. */
function useDictationKeys(panelRef: RefObject<HTMLElement | null>, { status, dictation }: DictationState, turnToWriting: () => boolean): void {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const { target, key } = event
    if (target instanceof HTMLTextAreaElement) return
    const isOurs = target === document.body || (target instanceof Node && panelRef.current?.contains(target))
    const isPlain = !event.metaKey && !event.ctrlKey && !event.altKey
    if (!isOurs || !isPlain || isImeComposing(event) || isShortcutGuardActive()) return
    const isOnButton = target instanceof HTMLButtonElement
    // The letter goes where the focus is by now, and not to another composer.
    if (key.length === 1 && !(isOnButton && key === ' ') && turnToWriting()) return event.stopPropagation()
    const isCancel = key === 'Escape' && (status === 'recording' || status === 'preparing')
    const isInsert = key === 'Enter' && status === 'recording' && !isOnButton
    if (event.shiftKey || (!isCancel && !isInsert)) return
    event.preventDefault()
    event.stopPropagation()
    if (isCancel) dictation.discard()
    else void dictation.finish('insert')
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => take(event)
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [])
}
