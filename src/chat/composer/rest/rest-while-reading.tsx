import { type RefObject, useEffect } from 'react'
import { sheetRoot } from '../../../ui/dialogs/sheet-root'
import { followOverlays, isPageCovered } from '../../../ui/dialogs/overlay-stack'
import { getFocusedAtPress } from '../../../ui/finger-at-work'
import { keepFocus } from '../../../ui/keep-focus'
import { isTextEntryTarget } from '../../../ui/text-entry'
import type { Composer } from '../composer-types'
import { subscribeComposerTexts } from '../content/composer-texts'
import { isSpokenInto, useSpokenTexts } from '../content/spoken-texts'
import { glideBetween } from './glide-between'
import { leaveOnceKeyboardIsGone } from './leave-once-keyboard-is-gone'

/** Set on the composer's card; "cut" when there is more text than its one line shows. What it looks like is in composer-at-rest.css. */
const mark = 'data-at-rest'
/** In milliseconds. A tap is over by then, and has put the caret where it belongs. */
const timeOfTap = 50
/** In milliseconds. Whoever leaves the text for one of the buttons around it is back by then, or holds the composer by what has opened. */
const timeToRest = 250
/** In milliseconds. Until then a finger goes for what stood there before. */
const timeToSee = 350

type RestWhileReadingProps = {
  cardRef: RefObject<HTMLElement | null>
  composer: Composer
  /** False: it stays large, and only keeps the focus for whoever writes. */
  mayRest: boolean
}

/** Makes a phone's composer small while the user reads, and large again when they write. Draws nothing, and no view anew. */
export function RestWhileReading({ cardRef, composer, mayRest }: RestWhileReadingProps) {
  useEffect(() => (cardRef.current ? restWhileReading(cardRef.current, composer, mayRest) : undefined), [cardRef, composer, mayRest])
  return null
}

function restWhileReading(card: HTMLElement, { editor, target }: Composer, mayRest: boolean): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isPressed = false
  /** A sheet or menu was open. Whoever has chosen an agent there may choose a model next, until they turn to something else. */
  let isChoosing = false
  const isInText = (focused: Element | null) => card.contains(focused) && isTextEntryTarget(focused)
  /** The text had the focus when a finger went for one of the buttons around it, which may have been before this was fetched. */
  let wasWriting = isInText(getFocusedAtPress())
  /** Whoever has spoken reads what came of it, until they turn to something else. */
  let hasSpoken = false
  /** How far, when the text was last written in. At first the caret stands at its end. */
  let scrolledTo = Number.MAX_SAFE_INTEGER
  const isAtRest = () => card.hasAttribute(mark)
  const isSpoken = () => isSpokenInto(useSpokenTexts.getState(), target)

  const isWriting = () => {
    if (!mayRest) return true
    const focused = document.activeElement
    // Somebody who goes through the buttons by keys needs them all.
    const isOurs = card.contains(focused) && (isTextEntryTarget(focused) || focused!.matches('[data-covers-chat-input], :focus-visible'))
    return isOurs || isSpoken()
  }
  /** Nothing may move away from below a finger, nor from what lies open above the composer. */
  const isHeld = () =>
    isPressed ||
    isChoosing ||
    isWriting() ||
    (hasSpoken && editor.current?.getValue() !== '') ||
    card.querySelector('.mv-glass-popover') !== null ||
    card.closest('[data-has-composer-panel]') !== null

  const showCut = () => {
    const text = editor.current?.getScrollDOM()
    if (!isAtRest() || !isOneRow(text)) return
    text.scrollTop = 0
    card.setAttribute(mark, text.scrollHeight > text.clientHeight * 1.5 ? 'cut' : '')
  }
  const change = (toRest: boolean, isWithKeyboard = false) => {
    clearTimeout(timer)
    if (toRest === isAtRest()) return
    isChoosing = false
    const text = editor.current?.getScrollDOM()
    const wasOneRow = isOneRow(text)
    if (toRest) {
      hasSpoken = false
      scrolledTo = text?.scrollTop ?? 0
    }
    glideBetween(card, isWithKeyboard, () => card.toggleAttribute(mark, toRest))
    if (toRest) return showCut()
    if (!wasOneRow) return
    text.scrollTop = scrolledTo
    // The second of two quick taps on the text would change the agent, which has come in its place.
    for (const control of card.querySelectorAll('.mv-while-writing')) {
      control.animate({ pointerEvents: ['none', 'none'] }, { duration: timeToSee, fill: 'backwards' })
    }
  }
  const grow = () => {
    timer = setTimeout(() => (isPressed ? grow() : change(false)), timeOfTap)
  }
  const rest = () => {
    timer = setTimeout(() => (isHeld() ? rest() : change(true)), timeToRest)
  }
  const update = () => {
    clearTimeout(timer)
    const isWanted = !isWriting()
    if (isWanted === isAtRest()) return
    if (isWanted) rest()
    else grow()
  }

  card.toggleAttribute(mark, !isWriting())
  showCut()
  const stopped = new AbortController()
  const { signal } = stopped
  const notePress = ({ type, target }: Event) => {
    isPressed = type === 'pointerdown'
    if (!isPressed || isPageCovered()) return
    const isOurs = card.contains(target as Node)
    wasWriting = isOurs && isInText(document.activeElement)
    if (!isOurs) isChoosing = hasSpoken = false
  }
  /** Whoever has chosen a model in the middle of a sentence writes on. */
  const writeOn = () => {
    const focused = document.activeElement
    const isNeeded = isTextEntryTarget(focused) && !sheetRoot().contains(focused)
    if (signal.aborted || !wasWriting || isPageCovered() || isNeeded || card.closest('[inert]') || !card.checkVisibility()) return
    wasWriting = false
    editor.current?.focus({ preventScroll: true })
  }
  for (const type of ['pointerdown', 'pointerup', 'pointercancel'])
    window.addEventListener(type, notePress, { capture: true, passive: true, signal })
  card.addEventListener('focusin', update, { signal })
  card.addEventListener('focusout', update, { signal })
  // Where a tap can't point at what it means, one goes on where one has left off.
  card.addEventListener(
    'mousedown',
    (event) => {
      if (card.getAttribute(mark) !== 'cut' || !(event.target as Element).closest('[data-text]')) return
      event.preventDefault()
      event.stopPropagation()
      editor.current?.focus({ preventScroll: true })
    },
    { capture: true, signal },
  )
  // Somebody who misses a button goes on writing.
  card.addEventListener(
    'mousedown',
    (event) => {
      const pressed = event.target as Element
      if (pressed.closest('[data-chat-input-footer]') && !pressed.closest('button:enabled')) keepFocus(event)
    },
    { signal },
  )
  window.addEventListener('resize', showCut, { signal })
  // One sheet may lead to the next. Later than this, iPhones would bring no keyboard.
  window.addEventListener('mv:mobile-overlay-closed', () => queueMicrotask(writeOn), { signal })
  leaveOnceKeyboardIsGone(card, signal)
  // In step with the keyboard that goes.
  window.addEventListener(
    'mv:keyboard-anim',
    (event) => {
      if ((event as CustomEvent<{ phase: string }>).detail.phase === 'hide' && !isHeld()) change(true, true)
    },
    { signal },
  )
  const stopFollowing = [
    followOverlays(() => {
      isChoosing ||= isPageCovered()
    }),
    useSpokenTexts.subscribe(() => {
      hasSpoken ||= isSpoken()
      update()
    }),
    subscribeComposerTexts(() => isAtRest() && queueMicrotask(showCut)),
  ]
  return () => {
    clearTimeout(timer)
    stopped.abort()
    for (const stop of stopFollowing) stop()
  }
}

/** Tablets have room for all of it. */
function isOneRow(text: HTMLElement | null | undefined): text is HTMLElement {
  const row = text?.closest('[data-text-and-footer]')
  return Boolean(row) && getComputedStyle(row!).flexDirection === 'row'
}
