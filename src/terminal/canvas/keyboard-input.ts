import { copyTextToClipboard } from '../../runtime/clipboard'
import { isApplePlatform } from '../../shell/shortcuts/platform-keys'
import { readingTime, swallowHeldKey } from '../../ui/deliberate-press'
import { isImeComposing } from '../../ui/ime-composing'
import { modifierKeys } from '../core/key-codes'
import type { Surface } from './surface'

const isWindows = () => /win/i.test(navigator.platform)

export type HeldModifiers = { ctrl?: boolean; alt?: boolean }

/** Browsers paste at once. Some windows of our own know no key for it; there the clipboard is read after this time. */
const nativePasteWait = 150
/** A browser that was busy may still paste by itself when the clipboard was read long since. */
const latestNativePaste = 1_000

/** Takes keys, input methods, copying and pasting from the surface's text field. */
export class KeyboardInput {
  /** Keys whose press was no typing; the program must not hear of their release either. */
  private readonly unsentKeys = new Set<string>()
  private held: HeldModifiers = {}
  private isComposing = false
  private isControlHeld = false
  private isAccentAwaited = false
  private pasteTimer: ReturnType<typeof setTimeout> | undefined
  /** Counts pastes: what is still being read for one comes too late once there is another. */
  private pastes = 0
  /** When the clipboard was read in place of the browser's own paste. */
  private readAt = -Infinity
  private copiedAt = -Infinity

  constructor(private readonly surface: Surface) {
    const { input, signal } = surface
    const options = { signal }
    input.addEventListener('keydown', (event) => this.press(event), options)
    input.addEventListener('keyup', (event) => this.release(event), options)
    input.addEventListener('beforeinput', (event) => this.takeEdit(event), options)
    input.addEventListener('input', () => this.takeText(), options)
    input.addEventListener('compositionstart', () => this.compose(true), options)
    input.addEventListener('compositionend', () => this.compose(false), options)
    input.addEventListener('paste', (event) => this.paste(event), options)
    input.addEventListener('copy', (event) => this.copy(event), options)
    signal.addEventListener('abort', () => clearTimeout(this.pasteTimer))
    this.askBeforeClosing()
  }

  /** Ctrl+W deletes a word in shells. In most browsers it closes the page instead, and only Ctrl is heard of here. */
  private askBeforeClosing(): void {
    const { input, signal } = this.surface
    const options = { signal }
    input.addEventListener('keydown', ({ key }) => (this.isControlHeld = key === 'Control'), options)
    for (const type of ['keyup', 'blur']) input.addEventListener(type, () => (this.isControlHeld = false), options)
    window.addEventListener('beforeunload', (event) => this.isControlHeld && event.preventDefault(), options)
  }

  /** For keyboards on the screen, which have no such keys: they hold for the next one. */
  holdModifiers(modifiers: HeldModifiers): void {
    this.held = modifiers
  }

  /** A key that the person's keyboard doesn't have. */
  pressKey(key: string): void {
    // What such a keyboard still makes a word of comes first.
    if (this.isComposing) this.compose(false)
    this.press(new KeyboardEvent('keydown', { key, cancelable: true }))
  }

  private encode(event: KeyboardEvent): string {
    const { ctrl, alt } = this.held
    const { code, shiftKey, metaKey, repeat, isComposing } = event
    // Safari's engine has no name for Shift with Tab on Linux.
    const isUnnamedTab = event.key === 'Unidentified' && code === 'Tab'
    if (!ctrl && !alt && !isUnnamedTab) return this.surface.core.encodeKey(event)
    const key = isUnnamedTab ? code : event.key
    const modifiers = { ctrlKey: event.ctrlKey || ctrl === true, altKey: event.altKey || alt === true }
    const getModifierState = () => false
    const text = this.surface.core.encodeKey({ key, code, shiftKey, metaKey, repeat, isComposing, getModifierState, ...modifiers })
    if (text && (ctrl || alt)) this.releaseModifiers()
    return text
  }

  private releaseModifiers(): void {
    this.held = {}
    this.surface.options.onModifiersUsed?.()
  }

  private press(event: KeyboardEvent): void {
    const { core, options } = this.surface
    if (this.isComposing || isImeComposing(event) || this.leaveToField(event)) return
    const shortcut = clipboardShortcut(event)
    if (shortcut === 'copy' && this.copySelection(event)) {
      this.unsentKeys.add(event.code)
      // The selection has gone: held a little longer, the same key would interrupt the program.
      return swallowHeldKey()
    }
    if (shortcut === 'paste') return this.awaitPaste(event)
    if (options.beforeKey?.(event) === false || event.metaKey) return void this.unsentKeys.add(event.code)
    if (this.scroll(event)) return

    const wordShortcut = core.encodeMacWordShortcut(event)
    const text = wordShortcut ?? this.encode(event)
    // Dead keys and the like become text in the field.
    if (!text) return
    if (wordShortcut === null) this.unsentKeys.delete(event.code)
    else this.unsentKeys.add(event.code)
    event.preventDefault()
    event.stopPropagation()
    this.surface.send(text)
  }

  /** Behind the key for an accent some browsers name the bare letter. Only the field gets the one that is meant. */
  private leaveToField({ key, code, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    if (modifierKeys.has(code)) return false
    const isAccented = this.isAccentAwaited && [...key].length === 1 && !ctrlKey && !altKey && !metaKey
    this.isAccentAwaited = key === 'Dead'
    if (isAccented) this.unsentKeys.add(code)
    return isAccented
  }

  /** As in other terminals, Shift with the keys for pages looks back at older output. */
  private scroll(event: KeyboardEvent): boolean {
    const { core } = this.surface
    const bar = core.scrollbarState()
    if (!event.shiftKey || event.ctrlKey || event.altKey || !bar || core.isAlternateScreen()) return false
    const rows = { PageUp: -bar.len, PageDown: bar.len, Home: -bar.total, End: bar.total }[event.key]
    if (rows === undefined) return false
    this.unsentKeys.add(event.code)
    event.preventDefault()
    event.stopPropagation()
    this.surface.scrollLines(rows)
    return true
  }

  private release(event: KeyboardEvent): void {
    if (this.unsentKeys.delete(event.code) || this.isComposing) return
    const text = this.surface.core.encodeKey(event, 'release')
    if (text) this.surface.options.onData(text)
  }

  // ---- text that is no single key

  /** Keyboards on the screen delete and break lines without a key press, in a field that has no text to change. */
  private takeEdit(event: InputEvent): void {
    const key = { deleteContentBackward: '\x7f', insertLineBreak: '\r', insertParagraph: '\r' }[event.inputType]
    if (!key || this.isComposing || this.surface.input.value !== '') return
    event.preventDefault()
    this.surface.send(key)
  }

  /** Also what was typed before there was a terminal to take it. */
  takeText(): void {
    const { input } = this.surface
    const text = input.value
    const isForHeldKeys = text !== '' && (this.held.ctrl || this.held.alt)
    if (this.isComposing && !isForHeldKeys) return this.fitComposition()
    input.value = ''
    if (isForHeldKeys) for (const key of text) this.pressKey(key)
    else if (text) this.surface.send(text.replace(/\r?\n/g, '\r'))
  }

  private compose(isComposing: boolean): void {
    this.isComposing = isComposing
    this.surface.input.toggleAttribute('data-composing', isComposing)
    if (!isComposing) this.takeText()
    this.fitComposition()
  }

  /** What is being composed shows in the field, over the place where it will stand. */
  private fitComposition(): void {
    const { input } = this.surface
    input.style.width = ''
    if (this.isComposing) input.style.width = `${input.scrollWidth + 2}px`
  }

  // ---- clipboard

  private copySelection(event: KeyboardEvent): boolean {
    const { core, options } = this.surface
    const text = core.selectionText()
    if (text === '') {
      // Without a selection Ctrl+C interrupts, unless somebody only copies twice to be sure. The other copying keys would open
      // the browser's tools.
      if (!event.shiftKey && event.timeStamp - this.copiedAt > readingTime) return false
      event.preventDefault()
      return true
    }
    this.copiedAt = event.timeStamp
    event.preventDefault()
    event.stopPropagation()
    void copyTextToClipboard(text).then(({ ok }) => {
      if (!ok && !this.surface.signal.aborted) options.onCopyFailed?.()
    })
    // The next Ctrl+C must interrupt again, whatever became of this one.
    if (!isApplePlatform()) this.surface.clearSelection()
    return true
  }

  private copy(event: ClipboardEvent): void {
    const text = this.surface.core.selectionText()
    if (!text || !event.clipboardData) return
    event.clipboardData.setData('text/plain', text)
    event.preventDefault()
  }

  private awaitPaste(event: KeyboardEvent): void {
    this.unsentKeys.add(event.code)
    event.stopPropagation()
    clearTimeout(this.pasteTimer)
    this.readAt = -Infinity
    this.pasteTimer = setTimeout(async () => {
      this.pasteTimer = undefined
      const isCurrent = () => this.pasteTimer === undefined && document.activeElement === this.surface.input
      const read = navigator.clipboard?.readText?.bind(navigator.clipboard)
      if (read && (await this.pasteFrom(read, isCurrent).catch(() => false))) this.readAt = performance.now()
    }, nativePasteWait)
  }

  private paste(event: ClipboardEvent): void {
    clearTimeout(this.pasteTimer)
    event.preventDefault()
    event.stopPropagation()
    this.pastes += 1
    const isRepeated = performance.now() - this.readAt < latestNativePaste
    this.readAt = -Infinity
    if (!isRepeated) this.sendPaste(event.clipboardData?.getData('text/plain') ?? '')
  }

  /** Answers whether it has pasted. */
  async pasteFrom(read: () => Promise<string>, isCurrent: () => boolean): Promise<boolean> {
    const paste = (this.pastes += 1)
    const text = await read()
    const isWanted = paste === this.pastes && !this.surface.signal.aborted && isCurrent()
    if (isWanted) this.sendPaste(text)
    return isWanted
  }

  private sendPaste(text: string): void {
    const encoded = this.surface.core.encodePaste(text)
    if (encoded) this.surface.send(encoded)
  }
}

/** In terminals Ctrl+C and Ctrl+V belong to the program; only Windows pastes with the latter. */
function clipboardShortcut(event: KeyboardEvent): 'copy' | 'paste' | null {
  const { ctrlKey, metaKey, shiftKey, altKey } = event
  const key = event.key.toLowerCase()
  if (altKey) return null
  if (key === 'insert') return ctrlKey && !shiftKey ? 'copy' : shiftKey && !ctrlKey ? 'paste' : null
  if (isApplePlatform()) return metaKey && !ctrlKey ? (({ c: 'copy', v: 'paste' } as const)[key] ?? null) : null
  if (!ctrlKey || metaKey) return null
  if (key === 'c') return 'copy'
  return key === 'v' && (shiftKey || isWindows()) ? 'paste' : null
}
