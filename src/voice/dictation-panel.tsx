import { type MouseEvent, type RefObject, useCallback, useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import type { Composer } from '../chat/composer/composer-types'
import { sendByEnter } from '../chat/composer/intake/composer-keys'
import { useI18n } from '../i18n/i18n-provider'
import { useDeviceInfo } from '../runtime/platform'
import { enterComposerField } from '../shell/composer-fields'
import { isShortcutGuardActive } from '../shell/shortcuts/shortcut-guard'
import { mergeClassNames } from '../ui/class-names'
import { IconButton } from '../ui/icon-button'
import { isImeComposing } from '../ui/ime-composing'
import type { Dictation } from './dictation'
import { type DictationState, isSpeaking } from './dictation-store'
import { DictationStrip, DictationTrouble } from './dictation-strip'
import { DictationLevelMeter } from './level-meter'

type PanelProps = { state: DictationState; composer: Composer }

/** While somebody speaks it covers the composer, the `card`. After that the words wait above the text. */
export function DictationPanel({ state, composer, card }: PanelProps & { card: HTMLElement }) {
  return isSpeaking(state)
    ? createPortal(<RecordingPanel state={state} composer={composer} />, card)
    : createPortal(<DictationStrip state={state} />, card.querySelector('[data-above-text]') ?? card)
}

/** Grows upwards with the words. */
function RecordingPanel({ state, composer }: PanelProps) {
  const { t } = useI18n()
  const { status, text, isSilent, downloaded, dictation } = state
  const panelRef = useRef<HTMLDivElement>(null)
  const wordsRef = useRef<HTMLDivElement>(null)
  useCoveredComposer(panelRef, composer)
  useRoomBelowQuestions(panelRef, wordsRef)
  useDictationKeys(panelRef, state)
  const listening = status === 'preparing' ? 'chat.dictation.preparing' : isSilent ? 'chat.dictation.silent' : 'chat.dictation.listening'
  const statusLine = downloaded === null ? t(listening) : t('chat.dictation.downloadingModel', { percent: downloaded })
  return (
    <div
      ref={panelRef}
      role="dialog"
      tabIndex={-1}
      data-covers-chat-input
      aria-label={t('chat.dictation.overlayAria')}
      className={mergeClassNames(
        'mv-dictation-overlay absolute -inset-x-px -bottom-px z-30 flex max-h-[min(28rem,60dvh)] min-h-[calc(100%+2px)] flex-col',
        'rounded-xl border border-border-strong bg-elevated outline-none',
        // What the agent asks meanwhile stands above the composer, and stays in view.
        'in-[[data-composer-bound]:has([data-composer-panel])]:max-h-[calc(100%+2px)]',
      )}
    >
      {/* Turned round, a list stays at its end by itself. */}
      <div className="flex min-h-0 flex-1 flex-col-reverse overflow-y-auto ps-3.5 pe-11 pt-3 pb-1">
        <div ref={wordsRef} className="mb-auto text-markdown">
          {text && <p className="whitespace-pre-wrap">{text}</p>}
          <p role="status" className={mergeClassNames('text-muted-foreground', text && (isSilent ? 'text-meta' : 'sr-only'))}>{statusLine}</p>
          <DictationTrouble state={state} />
        </div>
      </div>
      <div className="flex shrink-0 items-center gap-2 px-3.5 pt-1.5 pb-2">
        {status === 'recording' && <Recording dictation={dictation} />}
        <Actions state={state} composer={composer} />
      </div>
    </div>
  )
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

function Actions({ state: { status, isUnderWay, dictation }, composer }: PanelProps) {
  const { t } = useI18n()
  // The first click of a double click was perhaps on the microphone that lies below.
  const isOff = status !== 'recording' || !isUnderWay
  /** The second click would be for what lies there by then: it could stop the agent. */
  const shieldBelow = ({ currentTarget }: MouseEvent) => {
    currentTarget.closest('section')?.querySelector('[data-chat-input-footer]')?.animate({ pointerEvents: ['none', 'none'] }, 400)
  }
  const finishAndSend = () => {
    void dictation.finish()
    // It waits for the words.
    void sendByEnter(composer)
  }
  return (
    <div className="ms-auto flex shrink-0 items-center gap-1.5" onClick={shieldBelow}>
      <IconButton icon="close" label={t('chat.dictation.cancel')} className={touchSize} onClick={() => dictation.discard()} />
      <IconButton icon="check" label={t('chat.dictation.insert')} disabled={isOff} className={touchSize} onClick={() => void dictation.finish()} />
      <IconButton
        variant="default"
        icon="arrow-up"
        label={t('chat.dictation.insertAndSend')}
        disabled={isOff}
        className={`size-7.5 rounded-lg ${touchSize}`}
        onClick={finishAndSend}
      />
    </div>
  )
}

/** What lies below takes no keys, and none go to another chat in its place. */
function useCoveredComposer(panelRef: RefObject<HTMLElement | null>, { editor }: Composer): void {
  const { hasTouchOnlyPointer } = useDeviceInfo()
  useEffect(() => {
    const panel = panelRef.current
    const card = panel?.parentElement
    if (!panel || !card) return undefined
    const isFree = () => document.activeElement === document.body || card.contains(document.activeElement)
    const hadFocus = isFree()
    // On a phone its keyboard would come up over the words.
    const field = editor.current
    const isWanted = !hasTouchOnlyPointer || field?.isFocused()
    const covered = [...card.children].filter((child): child is HTMLElement => child !== panel && child instanceof HTMLElement)
    for (const element of covered) element.inert = true
    const focus = () => panel.focus({ preventScroll: true })
    if (hadFocus) focus()
    enterComposerField(panel, { isEditable: () => true, focusAtEnd: focus, typeAtEnd() {} })
    return () => {
      const isLeftAlone = isFree()
      for (const element of covered) element.inert = false
      if (isLeftAlone && isWanted) field?.focus({ preventScroll: true })
    }
  }, [panelRef, editor, hasTouchOnlyPointer])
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
function useDictationKeys(panelRef: RefObject<HTMLElement | null>, { status, dictation }: DictationState): void {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const { target, key } = event
    const isOurs = target === document.body || (target instanceof Node && panelRef.current?.contains(target))
    const isPlain = !event.metaKey && !event.ctrlKey && !event.altKey && !event.shiftKey
    if (!isOurs || !isPlain || isImeComposing(event) || isShortcutGuardActive()) return
    const isInsert = key === 'Enter' && status === 'recording' && !(target instanceof HTMLButtonElement)
    if (key !== 'Escape' && !isInsert) return
    event.preventDefault()
    event.stopPropagation()
    if (isInsert) void dictation.finish()
    else dictation.discard()
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => take(event)
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [])
}
