import {
  type ClipboardEvent,
  type MouseEvent,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useSyncExternalStore,
} from 'react'
import { createPortal } from 'react-dom'
import type { Composer } from '../chat/composer/composer-types'
import { useComposerText } from '../chat/composer/content/composer-texts'
import { FooterButton } from '../chat/composer/footer/footer-button'
import { sendByEnter } from '../chat/composer/intake/composer-keys'
import { fitInsertion } from '../kit/editor/paste-text'
import { usePanelFloats } from '../kit/panels/floating-panel'
import { useI18n } from '../i18n/i18n-provider'
import { useDeviceInfo } from '../runtime/platform'
import { enterComposerField } from '../shell/composer-fields'
import { formatShortcutBinding } from '../shell/shortcuts/labels'
import { isShortcutGuardActive } from '../shell/shortcuts/shortcut-guard'
import { useUIStore } from '../shell/ui-store'
import { mergeClassNames } from '../ui/class-names'
import { Icon } from '../ui/icons/icon'
import { isImeComposing } from '../ui/ime-composing'
import { createPasteEvent } from '../ui/paste-event'
import type { Dictation } from './dictation'
import { describeProgress } from './dictation-status'
import { type DictationState, isSpeaking } from './dictation-store'
import { DictationStrip, DictationTrouble } from './dictation-strip'
import { DictationLevelMeter } from './level-meter'

type PanelProps = { state: DictationState; composer: Composer }

/** While somebody speaks it covers the text of the composer, whose `card` this is. After that the words wait beside the text. */
export function DictationPanel({ state, composer, card }: PanelProps & { card: HTMLElement }) {
  const floats = usePanelFloats()
  return isSpeaking(state)
    ? createPortal(<RecordingPanel state={state} composer={composer} />, card.querySelector('[data-text-and-footer]') ?? card)
    : createPortal(
        <DictationStrip state={state} composer={composer} />,
        card.querySelector(floats ? '[data-above-text]' : '[data-below-text]') ?? card,
      )
}

/** Grows upwards with the words. */
function RecordingPanel({ state, composer }: PanelProps) {
  const { t } = useI18n()
  const { status, isSilent, downloaded, dictation } = state
  const panelRef = useRef<HTMLDivElement>(null)
  useCoveredComposer(panelRef, composer)
  const isNewSession = usePanelFloats() && composer.target.draftId !== null
  useGrowth(panelRef, isNewSession)
  useDictationKeys(panelRef, state, composer)
  const { before, words, after, isCut } = useSurroundings(state, composer)
  const isEmpty = !before && !words && !after
  const isPreparing = status === 'preparing'
  return (
    <div
      ref={panelRef}
      role="dialog"
      // A dialog that closes gives the focus back to the first of these: not to the button that throws the recording away.
      tabIndex={0}
      data-covers-chat-input
      onPaste={(event) => passOn(event, composer)}
      aria-label={t('chat.dictation.overlayAria')}
      className={mergeClassNames(
        'mv-dictation-overlay absolute inset-x-0 bottom-0 z-30 flex min-h-full flex-col',
        isNewSession ? 'max-h-[min(20rem,40dvh)] [@media(max-height:26rem)]:max-h-full' : 'max-h-[min(28rem,60dvh)]',
        'rounded-[11px] border-border-strong bg-elevated outline-none',
        // Before the panel has grown, the composer's own border is around it.
        'data-grown:-inset-x-px data-grown:-bottom-px data-grown:rounded-xl data-grown:border',
        // What the agent asks meanwhile stands above the composer, and stays in view.
        'below-panel:max-h-full [@media(max-height:26rem)]:below-panel:min-h-0',
      )}
    >
      {/* Turned round, a list stays at its end by itself. */}
      <div
        tabIndex={0}
        className={mergeClassNames(
          'flex min-h-0 flex-1 flex-col-reverse overflow-y-auto -outline-offset-2 ps-3.5 pe-11 pt-3 pb-1',
          // In a low window the request lies over the composer, down to its last row.
          '[@media(max-height:26rem)]:below-panel:hidden',
        )}
      >
        {/* Of a long draft only the end is here, and lies where it was. */}
        <div className={mergeClassNames('text-markdown', !isCut && 'mb-auto')}>
          {!isEmpty && (
            <p dir="auto" className="wrap-anywhere whitespace-pre-wrap text-muted-foreground">
              {before}
              <ins className="text-foreground no-underline">{words}</ins>
              {/* Where the next words come. */}
              <span aria-hidden="true" className="inline-block h-[1.2em] w-0.5 rounded-full bg-primary align-text-bottom" />
              {after}
            </p>
          )}
          {!isPreparing && (isEmpty || isSilent || downloaded !== null) && (
            <p className={mergeClassNames('text-muted-foreground', !isEmpty && 'text-meta')}>{describeProgress(state, t)}</p>
          )}
          <DictationTrouble state={state} />
        </div>
      </div>
      {/* The last button lies where the composer has its own. Those for fingers are larger, and reach up into the line above. */}
      <div className="flex shrink-0 items-center gap-2 ps-3.5 pe-2 pt-1.5 pb-2 pointer-coarse:-mt-3 [@media(max-height:26rem)]:below-panel:mt-0 [@media(max-height:26rem)]:below-panel:py-0.5">
        {isPreparing && <p className="min-w-0 truncate text-meta text-muted-foreground">{describeProgress(state, t)}</p>}
        {status === 'recording' && <Recording dictation={dictation} />}
        <Actions state={state} composer={composer} />
      </div>
    </div>
  )
}

/** As many letters of the draft as the composer shows at most. */
const letters = { before: 1_000, beforeOnPhone: 200, beforeInWholeChat: 6_000, after: 150 }
const lines = { before: 12, beforeOnPhone: 6, beforeInWholeChat: 60, after: 2 }

/** The words as they will stand in the draft, with what of it is near them. */
function useSurroundings({ text, dictation: { place } }: DictationState, { target }: Composer) {
  const isMobile = useUIStore((state) => state.isMobile)
  const fillsChat = !usePanelFloats()
  const draft = useComposerText(target.identity, (value) => value.text)
  const [before, after] = [draft.slice(0, place.at), draft.slice(place.at + place.selected.length)]
  const kind = fillsChat ? 'beforeInWholeChat' : isMobile ? 'beforeOnPhone' : 'before'
  const near = before.split('\n').slice(-lines[kind]).join('\n').slice(-letters[kind])
  const next = after.split('\n').slice(0, lines.after).join('\n').slice(0, letters.after)
  return {
    isCut: near !== before,
    before: near === before ? before : `…${near.replace(/^\S*\s/, '')}`,
    words: fitInsertion(text, before, after),
    after: next === after ? after : `${next}…`,
  }
}

function Recording({ dictation }: { dictation: Dictation }) {
  const listen = useCallback(
    (onChange: () => void) => {
      dictation.levels.add(onChange)
      return () => void dictation.levels.delete(onChange)
    },
    [dictation],
  )
  const seconds = useSyncExternalStore(listen, () => dictation.seconds)
  return (
    <>
      <span className={mergeClassNames('size-2 shrink-0 rounded-full bg-error', seconds % 2 === 1 && 'waiting-dim')} />
      <DictationLevelMeter dictation={dictation} className="h-4 min-w-0 flex-1 text-muted-foreground" />
      <span className="text-meta text-muted-foreground tabular-nums">
        {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
      </span>
    </>
  )
}

/** The buttons are pressed while walking, too. */
const touchSize = 'pointer-coarse:size-touch'

function Actions({ state: { status, isUnderWay, dictation }, composer }: PanelProps) {
  const { t } = useI18n()
  // The first click of a double click was perhaps on the microphone that lies below.
  const isOff = status !== 'recording' || !isUnderWay
  return (
    <div className="ms-auto flex shrink-0 items-center gap-1.5" onClick={shieldFooter}>
      <FooterButton
        label={t('chat.dictation.cancel')}
        hint={formatShortcutBinding('escape')}
        className={touchSize}
        onClick={() => dictation.discard()}
      >
        <Icon name="close" />
      </FooterButton>
      <FooterButton
        label={t('chat.dictation.insert')}
        hint={formatShortcutBinding('enter')}
        disabled={isOff}
        className={touchSize}
        onClick={() => void dictation.finish()}
      >
        <Icon name="check" />
      </FooterButton>
      <FooterButton
        variant="default"
        label={t('chat.dictation.insertAndSend')}
        hint={formatShortcutBinding('mod+enter')}
        disabled={isOff}
        className={`size-7.5 rounded-lg ${touchSize}`}
        onClick={() => finishAndSend(dictation, composer)}
      >
        <Icon name="arrow-up" />
      </FooterButton>
    </div>
  )
}

function finishAndSend(dictation: Dictation, composer: Composer): void {
  void dictation.finish()
  // Sending waits for the words.
  void sendByEnter(composer)
}

/** Milliseconds. */
const doubleClick = 400

/**
 * A second click would be for what lies there by then. Below the last button that may be the one that stops the agent: it alone
 * takes no click before the mouse has left the place.
 */
function shieldFooter({ target, currentTarget, nativeEvent }: MouseEvent): void {
  const footer = currentTarget.closest('section')?.querySelector<HTMLElement>('[data-chat-input-footer]')
  const last = currentTarget.lastElementChild
  if (!footer || !last) return
  footer.style.pointerEvents = 'none'
  setTimeout(() => (footer.style.pointerEvents = ''), doubleClick)
  if ((nativeEvent as PointerEvent).pointerType !== 'mouse' || !last.contains(target as Node)) return
  footer.dataset.keepsRunning = ''
  const listening = new AbortController()
  const lift = () => {
    delete footer.dataset.keepsRunning
    listening.abort()
  }
  const { left, right, top, bottom } = last.getBoundingClientRect()
  window.addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      if (clientX < left || clientX > right || clientY < top || clientY > bottom) lift()
    },
    { capture: true, signal: listening.signal },
  )
  // Whoever writes on, or uses a finger, means what they press next; no mouse may ever move again.
  window.addEventListener('keydown', lift, { capture: true, signal: listening.signal })
  window.addEventListener('pointerdown', ({ pointerType }) => pointerType !== 'mouse' && lift(), {
    capture: true,
    signal: listening.signal,
  })
}

/** What is pasted meanwhile goes where it would have gone. */
function passOn(event: ClipboardEvent, { editor }: Composer): void {
  event.preventDefault()
  const { clipboardData } = event
  const field = event.currentTarget.parentElement?.querySelector('[contenteditable="true"], textarea')
  if (field?.dispatchEvent(createPasteEvent(clipboardData)))
    editor.current?.insertText(clipboardData.getData('text/plain'), { asPaste: true })
}

/** What lies below takes no keys, and none go to another chat in its place. */
function useCoveredComposer(panelRef: RefObject<HTMLElement | null>, { editor }: Composer): void {
  const { hasTouchOnlyPointer } = useDeviceInfo()
  useEffect(() => {
    const panel = panelRef.current
    const place = panel?.parentElement
    const card = panel?.closest('section')
    if (!panel || !place || !card) return undefined
    const isFree = () => document.activeElement === document.body || card.contains(document.activeElement)
    // On a phone its keyboard would come up over the words.
    const field = editor.current
    const isWanted = !hasTouchOnlyPointer || field?.isFocused()
    const covered = [...place.children].filter((child): child is HTMLElement => child !== panel && child instanceof HTMLElement)
    for (const element of covered) element.inert = true
    const focus = () => panel.focus({ preventScroll: true })
    // Whoever begins to speak was perhaps reading, and ends it with a key all the same.
    if (!isShortcutGuardActive()) focus()
    enterComposerField(panel, { isEditable: () => true, focusAtEnd: focus, type() {} })
    return () => {
      const isLeftAlone = isFree()
      for (const element of covered) element.inert = false
      if (isLeftAlone && isWanted) field?.focus({ preventScroll: true })
    }
  }, [panelRef, editor, hasTouchOnlyPointer])
}

/**
 * With more words the panel grows out of the composer, over the end of the chat but not over what the agent asks. On the screen
 * of a new session the composer grows along, and the title above makes room: the buttons stay where they are. A low window has no
 * such room, and nothing grows there.
 */
function useGrowth(panelRef: RefObject<HTMLElement | null>, isNewSession: boolean): void {
  useEffect(() => {
    const panel = panelRef.current
    const place = panel?.parentElement
    if (!panel || !place) return undefined
    const dock = place.closest<HTMLElement>('.mv-chat-dock')
    const beginnings = isNewSession ? dock?.parentElement?.querySelector<HTMLElement>('.mv-draft-beginnings') : null
    if (dock && beginnings && beginnings.offsetTop > dock.offsetTop) beginnings.style.flex = `0 0 ${beginnings.offsetHeight}px`
    const fit = new ResizeObserver(() => {
      if (isNewSession) place.style.minHeight = `${panel.offsetHeight}px`
      panel.toggleAttribute('data-grown', panel.offsetHeight > place.offsetHeight)
    })
    fit.observe(panel)
    return () => {
      fit.disconnect()
      place.style.minHeight = ''
      if (beginnings) beginnings.style.flex = ''
    }
  }, [panelRef, isNewSession])
}

/** Enter inserts and Escape cancels, unless the keys go to something else: a question of the agent, a menu, another chat, a page in front. */
function useDictationKeys(panelRef: RefObject<HTMLElement | null>, { status, dictation }: DictationState, composer: Composer): void {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const { target, key } = event
    const panel = panelRef.current
    const isOurs = target === document.body || (target instanceof Node && panel?.contains(target))
    if (!isOurs || event.defaultPrevented || panel?.closest('[inert]') || isImeComposing(event) || isShortcutGuardActive()) return
    const hasControl = event.metaKey || event.ctrlKey
    if (event.altKey || event.shiftKey || (hasControl && key !== 'Enter')) return
    // Held, it may have begun the recording.
    const isInsert = key === 'Enter' && !event.repeat && status === 'recording' && (hasControl || !(target instanceof HTMLButtonElement))
    if (key !== 'Escape' && !isInsert) return
    event.preventDefault()
    event.stopPropagation()
    if (!isInsert) dictation.discard()
    else if (hasControl) finishAndSend(dictation, composer)
    else void dictation.finish()
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => take(event)
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [])
}
