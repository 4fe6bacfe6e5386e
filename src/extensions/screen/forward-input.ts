import type { GuestInputEvent } from '../../contract/guest-surface'
import { HeldInput } from '../../lib/held-input'
import { shortcutActionRegistry } from '../../shell/shortcuts/action-registry'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { matchesShortcut } from '../../shell/shortcuts/matching'
import { useUIStore } from '../../shell/ui-store'
import { isImeComposing } from '../../ui/ime-composing'

const modifierKeys = new Set(['Shift', 'AltGraph', 'Alt', 'Control', 'Meta'])

type InputOptions = {
  /** Takes the keyboard. */
  area: HTMLElement
  canvas: HTMLCanvasElement
  /** Within the area. It takes what is no single key. */
  field: HTMLTextAreaElement
  /** The screen is there. Until then, keys mean what they mean elsewhere. */
  isReady(): boolean
  /** This viewer drives the screen. */
  isDriving(): boolean
  /** `isCopy`: somebody has copied there, and wants to have it here. */
  send(events: GuestInputEvent[], isCopy: boolean): void
}

/** Hands on what is done in the picture, once in each frame. Answers how to end it. */
export function forwardInput({ area, canvas, field, isReady, isDriving, send }: InputOptions): () => void {
  const stopped = new AbortController()
  const { signal } = stopped
  const held = new HeldInput()
  let queue: GuestInputEvent[] = []
  let frame = 0
  let isCopy = false

  function flush(): void {
    cancelAnimationFrame(frame)
    frame = 0
    const events = queue
    queue = []
    if (events.length > 0) send(events, isCopy)
    isCopy = false
  }

  function add(...events: GuestInputEvent[]): void {
    for (const event of events) held.note(event)
    queue.push(...events)
    frame ||= requestAnimationFrame(flush)
  }

  /** The picture is shown smaller than it is. */
  function placeOf({ clientX, clientY }: MouseEvent): { x: number; y: number } | null {
    const { left, top, width, height } = canvas.getBoundingClientRect()
    if (width === 0 || height === 0 || !isReady()) return null
    return { x: Math.round(((clientX - left) / width) * canvas.width), y: Math.round(((clientY - top) / height) * canvas.height) }
  }

  /** On a device without keys of its own, the keyboard would come up with each touch of the field. */
  function focusForInput(): void {
    const receiver = matchMedia('(pointer: coarse)').matches ? area : field
    receiver.focus({ preventScroll: true })
  }

  function point(event: PointerEvent, action: 'down' | 'move' | 'up'): void {
    const place = placeOf(event)
    if (!place || (action === 'move' && event.buttons === 0 && !isDriving())) return
    event.preventDefault()
    if (action === 'down') {
      // A keyboard on the screen stays where it is.
      if (document.activeElement !== field) focusForInput()
      canvas.setPointerCapture(event.pointerId)
    }
    const button = action === 'move' ? -1 : Math.max(0, event.button)
    add({ type: 'pointer', action, ...place, button, buttons: event.buttons, modifiers: modifiersOf(event) })
  }
  canvas.addEventListener('pointerdown', (event) => point(event, 'down'), { signal })
  canvas.addEventListener('pointermove', (event) => point(event, 'move'), { signal })
  canvas.addEventListener('pointerup', (event) => point(event, 'up'), { signal })
  canvas.addEventListener('pointercancel', letGo, { signal })
  canvas.addEventListener('contextmenu', (event) => event.preventDefault(), { signal })
  canvas.addEventListener(
    'wheel',
    (event) => {
      const place = placeOf(event)
      // Whoever only scrolls past takes nothing from the agent.
      if (!place || !isDriving()) return
      event.preventDefault()
      add({ type: 'wheel', ...place, deltaX: event.deltaX, deltaY: event.deltaY, modifiers: modifiersOf(event) })
    },
    { signal, passive: false },
  )

  function write(text: string): void {
    // With Control still pressed there it would be a shortcut.
    add(...held.release(), { type: 'text', text })
  }

  /** Behind the key for an accent some browsers name the bare letter. Only the field gets the one that is meant. */
  let isAccentAwaited = false
  function isForField(event: KeyboardEvent): boolean {
    const isAccented = isAccentAwaited && event.key.length === 1
    if (!modifierKeys.has(event.key)) isAccentAwaited = event.key === 'Dead'
    return event.target === field && (isAccented || isAccentAwaited || isImeComposing(event))
  }

  /** Keyboards on the screen delete and break lines without a key press. */
  function edit(event: InputEvent): void {
    const key = { deleteContentBackward: 'Backspace', insertLineBreak: 'Enter', insertParagraph: 'Enter' }[event.inputType]
    if (!key || event.isComposing || field.value !== '') return
    event.preventDefault()
    const pressed = { type: 'key' as const, key, code: key, modifiers: { alt: false, ctrl: false, meta: false, shift: false } }
    if (isReady()) add({ ...pressed, action: 'down' }, { ...pressed, action: 'up' })
  }
  field.addEventListener('beforeinput', edit, { signal })

  function takeText(): void {
    const text = field.value
    field.value = ''
    if (text && isReady()) write(text)
  }
  field.addEventListener('input', (event) => !(event as InputEvent).isComposing && takeText(), { signal })
  field.addEventListener('compositionend', takeText, { signal })

  function press(event: KeyboardEvent): void {
    const { key, code } = event
    if (!isReady()) return
    if (isForField(event)) return event.stopPropagation()
    if (matchesShortcut(event, getShortcutBinding('focus_input', useUIStore.getState().shortcutOverrides))) {
      event.preventDefault()
      event.stopPropagation()
      letGo()
      return void shortcutActionRegistry.invoke('focus_input')
    }
    const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey
    // The browser pastes it below.
    if (isCommand && key.toLowerCase() === 'v') return event.stopPropagation()
    event.preventDefault()
    event.stopPropagation()
    // Characters that need AltGr have other keys on other keyboards.
    if (key.length === 1 && event.getModifierState('AltGraph')) return write(key)
    if (isCommand && key.toLowerCase() === 'c') isCopy = true
    add({ type: 'key', action: 'down', key, code, modifiers: modifiersOf(event) })
  }
  area.addEventListener('keydown', press, { signal })
  area.addEventListener(
    'keyup',
    (event) => {
      const { key, code } = event
      // A key that was pressed elsewhere, such as the one that led here, means nothing.
      if (!held.holds({ key, code })) return
      event.preventDefault()
      event.stopPropagation()
      add({ type: 'key', action: 'up', key, code, modifiers: modifiersOf(event) })
      // A Mac tells of no other key that is let go of while this one is held.
      if (key === 'Meta') add(...held.release())
    },
    { signal },
  )
  area.addEventListener(
    'paste',
    (event) => {
      const text = event.clipboardData?.getData('text/plain')
      event.preventDefault()
      if (text && isReady()) write(text)
    },
    { signal },
  )

  function letGo(): void {
    add(...held.release())
    flush()
  }
  area.addEventListener('focus', focusForInput, { signal })
  area.addEventListener('focusout', ({ relatedTarget }) => !area.contains(relatedTarget as Node | null) && letGo(), { signal })

  return () => {
    letGo()
    stopped.abort()
  }
}

function modifiersOf({ altKey: alt, ctrlKey: ctrl, metaKey: meta, shiftKey: shift }: MouseEvent | KeyboardEvent) {
  return { alt, ctrl, meta, shift }
}
