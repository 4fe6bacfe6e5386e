import { useEffectEvent, useLayoutEffect } from 'react'
import { pause } from '../lib/pause'
import { operatingSystem } from '../runtime/platform'
import { isImeComposing } from './ime-composing'
import { passNamelessKey } from './nameless-keys'
import { findClosedLayer, isFocusOnItsWay, openLayers } from './open-layers'
import { createPasteEvent } from './paste-event'
import { isTextEntryTarget } from './text-entry'

// What opens doesn't always stand there at once: its file is still fetched, or it takes the focus a frame after it was drawn.
// From the press that opened it on, keys belong to it all the same, and not to the field that still has the focus. They wait
// here, and are played again in what has opened.

const placesToWrite =
  '[data-terminal-owner], [data-comment-input], [data-open-file], [data-file-search], [data-notes-panel], [data-open-note], [data-address-field]'
const layers = `${openLayers}, ${placesToWrite}`
export const modifierKeys: ReadonlySet<string> = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Meta', 'Shift'])

const hasModifier = ({ ctrlKey, metaKey, altKey }: KeyboardEvent) => ctrlKey || metaKey || altKey
const isWriting = (event: KeyboardEvent) => ([...event.key].length === 1 || event.key === 'Backspace') && !hasModifier(event)

type KeyOptions = { isToWrite?: boolean; isField?: boolean; first?: KeyboardEvent }
type Opening = { since: number; giveUp?: () => void; isToWrite: boolean; isField: boolean }

/** What can be seen and has not taken the focus by then never will. */
const longestWaitForFocus = 5_000

const openings = new Set<Opening>()
/** In their order, with the texts that were pasted. */
let keys: (KeyboardEvent | string)[] = []
let isPlaying = false
/** What had the focus when the first of them began to open, and what that was in. */
let focusedBefore: Element | null = null
let layerBefore: Element | null = null

/**
 * Keeps the keys for something that opens, until it has the focus or the answered function is called.
 * `giveUp`: for what can't be seen yet. Escape, or a press on the page, calls it off.
 * `isToWrite`: Escape is a key like others there, as in the editors of a terminal, once something has been typed.
 * `isField`: of what has the focus already. Whoever begins otherwise than by writing, or presses Escape, means that.
 * `first`: was pressed already, and is the first of them.
 * The answered function drops them, unless it is told that they are for what has the focus now.
 */
export function keepKeysAhead(
  giveUp?: () => void,
  { isToWrite = false, isField = false, first }: KeyOptions = {},
): (isArrived?: boolean) => void {
  if (openings.size === 0) {
    focusedBefore = document.activeElement
    layerBefore = layerOf(focusedBefore)
  }
  const opening = { since: performance.now(), giveUp, isToWrite, isField }
  openings.add(opening)
  if (first) keys.unshift(first)
  return (isArrived = false) => {
    openings.delete(opening)
    if (isArrived && openings.size === 0 && !isPlaying) return void playKeys()
    // What was in the fetched file opens in this same moment, and goes on keeping them.
    queueMicrotask(() => openings.size === 0 && !isPlaying && forget())
  }
}

export function useKeysAhead(isOpening: boolean, giveUp?: () => void): void {
  const callOff = useEffectEvent(() => giveUp?.())
  const canBeCalledOff = giveUp !== undefined
  useLayoutEffect(() => {
    return isOpening ? keepKeysAhead(canBeCalledOff ? () => callOff() : undefined) : undefined
  }, [isOpening, canBeCalledOff])
}

/** The next key is for that. */
export function isSomethingOpening(): boolean {
  return openings.size > 0
}

function layerOf(element: Element | null): Element | null {
  return element?.closest(layers) ?? null
}

function hasFocusArrived(): boolean {
  const { activeElement } = document
  const layer = layerOf(activeElement)
  // A button may lead to the text beside it.
  const isInNewField = activeElement !== focusedBefore && isTextEntryTarget(activeElement)
  return layer !== null && (layer !== layerBefore || isInNewField)
}

/** Behind what has faded out it may rest with the page for another moment. */
async function untilFocusIsBack(): Promise<void> {
  if (!isFocusOnItsWay()) return
  const latest = performance.now() + longestWaitForFocus
  while (isFocusOnItsWay() && performance.now() < latest) await pause(10)
  for (let rests = 0; document.activeElement === document.body && rests < 20; rests++) await pause(10)
}

function isWaiting(): boolean {
  if (isPlaying) return true
  const latest = performance.now() - longestWaitForFocus
  return !hasFocusArrived() && [...openings].some(({ since, giveUp }) => giveUp || since > latest)
}

function forget(): void {
  dropPasteField()
  openings.clear()
  keys = []
  focusedBefore = layerBefore = null
}

/** For what can't be seen yet and won't come. Answers whether there was something that could be called off. */
export function callOffKeysAhead(): boolean {
  const unseen = [...openings].filter(({ giveUp }) => giveUp)
  if (unseen.length === 0) return false
  forget()
  unseen.forEach(({ giveUp }) => giveUp?.())
  return true
}

/** For the field that gets the focus back. */
function keepWhatIsWritten(): void {
  if (openings.size === 0 && !isPlaying && isFocusOnItsWay()) void playKeys()
}

/** Menus and lists fade out with the focus. They would still take the keys that they know, such as Control and P, for themselves. */
function leaveClosedLayer(event: KeyboardEvent): boolean {
  const isShortcut = hasModifier(event) && !modifierKeys.has(event.key) && !event.getModifierState('AltGraph')
  const layer = event.isTrusted && (isShortcut || event.key === 'Enter') ? findClosedLayer() : null
  if (!layer) return false
  event.stopImmediatePropagation()
  // What has just been chosen is not chosen again. Shortcuts are for what lies around it, or for the browser.
  // From a submenu it would go to the menu that fades out with it.
  const around = layer.matches('[data-slot="dropdown-menu-sub-content"]') ? document.body : layer.parentElement!
  const isLeft = isShortcut && event.key !== 'Enter' && around.dispatchEvent(new KeyboardEvent('keydown', event))
  if (!isLeft) event.preventDefault()
  return true
}

function keep(event: KeyboardEvent): void {
  if (isWriting(event)) keepWhatIsWritten()
  if (openings.size === 0 && !isPlaying) return void (leaveClosedLayer(event) || passNamelessKey(event))
  if (!event.isTrusted || modifierKeys.has(event.key)) return
  if (!isWaiting()) return forget()
  if (isForWhatIsThere(event)) return void callOffKeysAhead()
  event.stopImmediatePropagation()
  // Only the browser may read the clipboard unasked, and it does so where the focus is.
  if (isPasteKey(event)) return offerPasteField()
  event.preventDefault()
  // An input method, such as the keyboard on a phone's screen, writes where the focus is, whatever becomes of the key.
  if (isImeComposing(event)) return (document.activeElement as HTMLElement | null)?.blur()
  if (event.key !== 'Escape' || isEscapeWritten() || !callOffKeysAhead()) keys.push(event)
}

function isForWhatIsThere(event: KeyboardEvent): boolean {
  const isMeant = event.key === 'Escape' || (keys.length === 0 && !isWriting(event) && !isPasteKey(event))
  return isMeant && [...openings].some(({ isField }) => isField)
}

/** Whoever presses it a third time in a row wants to get away. */
function isEscapeWritten(): boolean {
  const isMeant = keys.slice(-2).some((key) => typeof key === 'string' || key.key !== 'Escape')
  return isMeant && [...openings].some(({ isToWrite }) => isToWrite)
}

function isPasteKey({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  return ((ctrlKey || metaKey) && key.toLowerCase() === 'v') || (shiftKey && key === 'Insert')
}

let dropPasteField = () => {}

/** Firefox pastes with Shift held only into a field. This one goes with the paste, or when nothing is waited for any more. */
function offerPasteField(): void {
  dropPasteField()
  const before = document.activeElement as HTMLElement | null
  // What gives the focus back would no longer know where to.
  if (isTextEntryTarget(before) || isFocusOnItsWay()) return
  const field = document.createElement('textarea')
  field.className = 'sr-only'
  // Beside the former focus, where dialogs let it be.
  before?.closest('div, body')?.append(field)
  focusedBefore = field
  field.focus({ preventScroll: true })
  dropPasteField = () => {
    dropPasteField = () => {}
    if (document.activeElement === field) before?.focus({ preventScroll: true })
    field.remove()
  }
}

function keepPaste(event: ClipboardEvent): void {
  dropPasteField()
  const text = event.clipboardData?.getData('text/plain')
  if (text && event.isTrusted) keepWhatIsWritten()
  if ((openings.size === 0 && !isPlaying) || !event.isTrusted || !isWaiting()) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (text) keys.push(text)
}

async function playWhereFocusArrived(): Promise<void> {
  if (openings.size === 0 || isPlaying || !hasFocusArrived()) return
  openings.clear()
  await playKeys()
}

async function playKeys(): Promise<void> {
  isPlaying = true
  // Between two keys the page draws what the first has changed, as it does when somebody types.
  const breath = () => pause(0).then(untilFocusIsBack)
  for (await breath(); keys.length > 0; await breath()) {
    // A key may open something else, and the ones behind it are for that.
    if (openings.size > 0 && !hasFocusArrived()) break
    openings.clear()
    playKey(keys.shift()!)
  }
  isPlaying = false
  if (openings.size === 0) forget()
}

function paste(text: string, target: Element): void {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  const isLeft = target.dispatchEvent(createPasteEvent(clipboardData))
  if (isLeft && isTextEntryTarget(target)) document.execCommand('insertText', false, text)
}

/** For what has the focus. A text is pasted. */
export function playKey(key: KeyboardEvent | string): void {
  const target = document.activeElement ?? document.body
  if (typeof key === 'string') return paste(key, target)
  const isLeft = target.dispatchEvent(new KeyboardEvent('keydown', key))
  if (!isLeft) return
  // What the browser does by itself with a key that it has seen pressed.
  if (key.ctrlKey || key.metaKey) {
    // On a Mac, Control has another use there.
    const isForAll = key.key === 'a' && (key.metaKey || operatingSystem() !== 'darwin')
    if (isForAll && isTextEntryTarget(target)) document.execCommand('selectAll')
    return
  }
  if (key.key === 'Enter' && !key.repeat && target instanceof HTMLButtonElement) return target.click()
  if (key.key === 'Enter' && !key.repeat && target instanceof HTMLInputElement) return target.form?.requestSubmit()
  if (!isTextEntryTarget(target)) return
  // Only so the field takes it for typing, and can undo it.
  if (key.key === 'Backspace') document.execCommand('delete')
  else if (key.key === 'Enter' && target instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak')
  else if ([...key.key].length === 1) document.execCommand('insertText', false, key.key)
}

function noteMousePress({ detail }: MouseEvent): void {
  const leftToWindow: KeyboardEvent[] = []
  // Of letters the window makes a message, which the next ones are for, too.
  const noteUse = (event: KeyboardEvent) => event.defaultPrevented || !hasModifier(event) || leftToWindow.push(event)
  document.addEventListener('keydown', noteUse)
  // What was typed before the press is for what has the focus until then. Behind a shortcut of the window it is for what that opens.
  while (isPlaying && openings.size === 0 && keys.length > 0 && !leftToWindow.at(-1)?.defaultPrevented) playKey(keys.shift()!)
  document.removeEventListener('keydown', noteUse)
  // The second press of a double click means what the first one did.
  if (openings.size > 0 && detail < 2 && !callOffKeysAhead()) forget()
}

if (typeof window !== 'undefined') {
  window.addEventListener('keydown', keep, { capture: true })
  window.addEventListener('paste', keepPaste, { capture: true })
  window.addEventListener('mousedown', noteMousePress, { capture: true })
  window.addEventListener('focusin', playWhereFocusArrived, { capture: true })
}
