import { enterLastWords } from '../../shell/composer-fields'
import { useLayoutViews } from '../../shell/layout-views'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import {
  getPrefixShortcutBinding,
  getShortcutBinding,
  listShortcutActions,
  type PrefixShortcutActionId,
  type ShortcutActionId,
} from '../../shell/shortcuts/actions'
import { normalizeShortcutBinding } from '../../shell/shortcuts/binding'
import { ShortcutDispatcher } from '../../shell/shortcuts/dispatcher'
import { eventKeyForShortcut, shortcutDigitOfEvent } from '../../shell/shortcuts/event-keys'
import { attachShortcutKeys } from '../../shell/shortcuts/key-listeners'
import { matchesShortcut, matchesShortcutModifiers } from '../../shell/shortcuts/matching'
import { getSelectionOffer } from '../../shell/shortcuts/selection-offer'
import { isShortcutGuardActive } from '../../shell/shortcuts/shortcut-guard'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { hideFloatingWorkStatus } from '../../shell/work-status-view'
import { isImeComposing } from '../../ui/ime-composing'
import { lateModule } from '../../ui/late-module'
import { createPasteEvent } from '../../ui/paste-event'
import { isTextEntryTarget } from '../../ui/text-entry'
import { createChatInputRedirect } from './chat-input-redirect'
import { closest, isInSideConversation, isInTerminal, isLayerInvolved } from './places'
import { createSelectionKeys } from './selection-keys'
import { useWaitingChord } from './waiting-chord'

const stopPrompt = lateModule(() => import('./stop-run').then(({ createStopPrompt }) => createStopPrompt()), { isUrgent: true })

const bindingOf = (id: string) => getShortcutBinding(id, useUIStore.getState().shortcutOverrides)

/** The only shortcuts that a terminal does not get as typing. */
export const terminalActions: readonly ShortcutActionId[] = [
  'toggle_terminal',
  'toggle_terminal_expanded',
  'add_terminal_output',
  'new_terminal',
  'clear_terminal',
  'previous_terminal',
  'next_terminal',
]

/** Modifiers that take a digit with them. */
const digitActions: PrefixShortcutActionId[] = ['switch_context_surface', 'switch_session_tab']

/**
 * Listens to every key of the main window until the answered function is called. The order of the listeners is the order in
 * which a key press is offered: first what must not reach the page, then the page itself, then what the page left.
 */
export function listenToWindowKeys(): () => void {
  const stopped = new AbortController()
  const { signal } = stopped
  const heldKeys = followHeldKeys(signal)
  const selectionKeys = createSelectionKeys(() => bindingOf('add_selection_to_chat'))
  const redirect = createChatInputRedirect()
  enterLastWords(redirect)
  // Looking for an open dialog searches the whole page, which typing in a field must not pay for.
  const mayBeForChat = (event: KeyboardEvent) => !isTextEntryTarget(event.target) && isChatInFront()
  /** Presses of Escape that close something on their way through the page. */
  const forLayers = new WeakSet<Event>()

  const intercept = (event: KeyboardEvent) => {
    if (mayBeForChat(event) && redirect.goOn(event)) return event.stopImmediatePropagation()
    redirect.noteKey(event)
    // A held key is one press: it must not close one thing after the other, nor confirm what it has just asked.
    if (event.repeat && isPress(event) && !isInTerminal(event) && !isImeComposing(event)) return finish(event)
    // Under a dialog the selection waits: Escape closes what is in front.
    if (isTextSelected() && !isShortcutGuardActive() && selectionKeys.take(event)) {
      if (event.key === 'Escape') stopPrompt.get()?.clear()
      return finish(event)
    }
    if (isInTerminal(event) && !isImeComposing(event) && runTerminalAction(event)) finish(event)
  }
  const leave = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isImeComposing(event)) return
    if (isLayerInvolved(event)) forLayers.add(event)
    else if (!event.defaultPrevented && closePanel(event)) event.preventDefault()
  }

  const capture = { capture: true, signal }
  window.addEventListener('keydown', intercept, capture)
  const dispatcher = new ShortcutDispatcher({
    registry: shortcutActionRegistry,
    getBinding: bindingOf,
    listActions: () => listShortcutActions().map(({ id }) => id),
    onWaiting: (chord) => useWaitingChord.setState({ chord }),
  })
  const detachShortcuts = attachShortcutKeys(dispatcher, {
    isForeign: isInTerminal,
    before: [cycleAgentBack, (event) => takeDigit(event, heldKeys)],
    after: [(event) => !isTextSelected() && mayBeForChat(event) && redirect.redirectKey(event)],
  })
  window.addEventListener('keydown', leave, capture)
  const stop = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    const take = (prompt = stopPrompt.get()) => prompt?.press(event, { isForLayer: forLayers.has(event) })
    // Whoever has just opened the window and sent a message may press before it has arrived.
    if (stopPrompt.get()) take()
    else void stopPrompt.load().then(take)
  }
  window.addEventListener('keydown', stop, { signal })
  window.addEventListener('blur', selectionKeys.forget, { signal })
  window.addEventListener('pointerdown', redirect.rememberPlace, capture)
  window.addEventListener('focusin', redirect.rememberPlace, capture)
  window.addEventListener('popstate', redirect.leaveField, capture)
  window.addEventListener('paste', pasteAtFocus, capture)
  window.addEventListener('paste', (event) => isChatInFront() && redirect.redirectPaste(event), { signal })
  for (const type of ['mouseup', 'auxclick'] as const) window.addEventListener(type, keepFromPasting, { signal })
  window.addEventListener('beforeinput', keepFromUndoing, capture)
  refocusWithWindow(() => !isTextSelected() && isChatInFront() && redirect.refocusAfterWindowFocus(), signal)
  return () => {
    stopped.abort()
    detachShortcuts()
    stopPrompt.get()?.clear()
  }
}

function isPress({ key, target }: KeyboardEvent): boolean {
  return key === 'Escape' || (key === 'Enter' && target instanceof HTMLButtonElement)
}

function finish(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * On Linux the middle button pastes what was selected last, wherever it is pressed: Chromium once it is released, Firefox with the click.
 * Whoever closed a tab with it wrote into the open file, or into the message.
 */
function keepFromPasting(event: MouseEvent): void {
  const [target = null] = event.composedPath()
  const hasUse = isTextEntryTarget(target) || isInTerminal(event) || closest(target, 'a[href]') !== null
  if (event.button === 1 && !hasUse) event.preventDefault()
}

/** Firefox pastes where the cursor was last, as into an open file, although a button or another chat has the focus by now. */
function pasteAtFocus(event: ClipboardEvent): void {
  const { activeElement, body } = document
  const { target, clipboardData, isTrusted } = event
  const isAtFocus = activeElement === body ? !isTextEntryTarget(target) : activeElement?.contains(target as Node)
  if (isAtFocus || !isTrusted || !clipboardData) return
  finish(event)
  activeElement?.dispatchEvent(createPasteEvent(clipboardData))
}

/**
 * Chromium undoes what was typed last, wherever the focus is by now. In an empty search field or a list of sessions that took words
 * out of the message. Whoever has the focus nowhere means the editor, and whoever has pressed into a chat its message.
 */
function keepFromUndoing(event: InputEvent): void {
  const { target, inputType } = event
  const { activeElement, body } = document
  // Plain fields share one list of steps: where the newest is refused, none of the others can be taken back.
  if (!inputType.startsWith('history') || !(target instanceof HTMLElement && target.isContentEditable)) return
  const isInItsChat = !isTextEntryTarget(activeElement) && target.closest('[data-chat-column]')?.contains(activeElement)
  const isMeant = activeElement === body || target.contains(activeElement) || isInItsChat
  if (!isMeant || target.closest('[inert]')) event.preventDefault()
}

/** Runs what is entered for an action. Answers whether it did something. */
function run(id: ShortcutActionId, event: KeyboardEvent): boolean {
  const handler = shortcutActionRegistry.get(id)
  return handler !== undefined && handler(event) !== false
}

function runTerminalAction(event: KeyboardEvent): boolean {
  return terminalActions.some((id) => matchesShortcut(event, bindingOf(id)) && (event.repeat || run(id, event)))
}

/** Typing and pasting go to the chat only while it is in front. */
function isChatInFront(): boolean {
  return !useUIStore.getState().isMobile && !isShortcutGuardActive()
}

/** It has a use for keys of its own, but not for those that go on with a message. */
function isTextSelected(): boolean {
  return getSelectionOffer()?.isOffered() ?? false
}

function followHeldKeys(signal: AbortSignal): ReadonlySet<string> {
  const held = new Set<string>()
  const namesOf = (event: KeyboardEvent) => [event.key.toLowerCase(), eventKeyForShortcut(event).toLowerCase()]
  window.addEventListener('keydown', (event) => namesOf(event).forEach((name) => held.add(name)), { capture: true, signal })
  window.addEventListener('keyup', (event) => namesOf(event).forEach((name) => held.delete(name)), { capture: true, signal })
  window.addEventListener('blur', () => held.clear(), { signal })
  return held
}

// ---- keys that no binding names as they are

/** The agent's shortcut steps back together with Shift. */
function cycleAgentBack(event: KeyboardEvent): boolean {
  const binding = normalizeShortcutBinding(bindingOf('cycle_agent'))
  if (binding.includes('shift') || isImeComposing(event)) return false
  return matchesShortcut(event, normalizeShortcutBinding(`shift+${binding}`)) && run('cycle_agent', event)
}

function takeDigit(event: KeyboardEvent, heldKeys: ReadonlySet<string>): boolean {
  if (shortcutDigitOfEvent(event) === null || event.repeat || isImeComposing(event)) return false
  // On many keyboards Control and Alt together are the key for further characters.
  if (event.getModifierState('AltGraph')) return false
  const { shortcutOverrides } = useUIStore.getState()
  return digitActions.some((id) => {
    return matchesShortcutModifiers(event, getPrefixShortcutBinding(id, shortcutOverrides), heldKeys) && run(id, event)
  })
}

// ---- Escape

/** Leaves what lies beside the chat without being a dialog. */
function closePanel(event: KeyboardEvent): boolean {
  if (isInSideConversation(event.target) || isInTerminal(event)) return false
  const ui = useUIStore.getState()
  if (ui.isPromptNavigatorPanelOpen) ui.setPromptNavigatorPanelOpen(false)
  else if (ui.isSettingsDialogOpen && useLayoutViews.getState().settings) void leaveForms(() => ui.setSettingsDialogOpen(false))
  else return hideFloatingWorkStatus()
  return true
}

// ---- coming back to the window

/** Two frames later the browser has given the focus back to what had it before. */
function refocusWithWindow(refocus: () => void, signal: AbortSignal): void {
  let frame = 0
  const soon = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(refocus)
    })
  }
  window.addEventListener('focus', soon, { signal })
  signal.addEventListener('abort', () => cancelAnimationFrame(frame))
}
