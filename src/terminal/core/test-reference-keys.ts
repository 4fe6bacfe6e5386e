/*
 * Runs another terminal's key encoder, built as WebAssembly, and wraps it in one function that
 * turns a described key press into the text that a program would receive. Loading reserves one
 * encoder, one event and a few small buffers in the module's memory, and each call of the returned
 * function uses them again. So every call first writes all the options and event fields it relies
 * on, then encodes, then copies the result out before the next call overwrites it.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'

// Another terminal's encoder of keys, as a measure for ours. Its functions take numbers and places in its own memory.

type Exports = Record<string, (...values: number[]) => number> & { memory: WebAssembly.Memory }

const functionRow = Array.from({ length: 25 }, (_, index): [string, number] => [`F${index + 1}`, 121 + index])
/**
 * Runs from KeyA at 20 to KeyZ at 45, just below Minus at 46. The numbers follow the order of the
 * string, so its letters must stay sorted.
 */
const letters = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter, index): [string, number] => [`Key${letter}`, 20 + index])
const digits = Array.from('0123456789', (digit, index): [string, number] => [`Digit${digit}`, 6 + index])
const keypad = Array.from('0123456789', (digit, index): [string, number] => [`Numpad${digit}`, 80 + index])

/** The reference's numbers for the places on the keyboard. */
export const referenceKeys: Record<string, number> = Object.fromEntries([
  ...functionRow,
  ...letters,
  ...digits,
  ...keypad,
  ...Object.entries({
    Backquote: 1,
    Backslash: 2,
    BracketLeft: 3,
    BracketRight: 4,
    Comma: 5,
    Equal: 16,
    Minus: 46,
    Period: 47,
    Quote: 48,
    Semicolon: 49,
    Slash: 50,
    AltLeft: 51,
    Backspace: 53,
    CapsLock: 54,
    ControlLeft: 56,
    Enter: 58,
    MetaLeft: 59,
    ShiftLeft: 61,
    ShiftRight: 62,
    Space: 63,
    Tab: 64,
    Delete: 68,
    End: 69,
    Home: 71,
    Insert: 72,
    PageDown: 73,
    PageUp: 74,
    ArrowDown: 75,
    ArrowLeft: 76,
    ArrowRight: 77,
    ArrowUp: 78,
    NumpadEnter: 97,
    Escape: 120,
  }),
])

type ReferencePress = {
  code: string
  /** 0 release, 1 press, 2 repeat. */
  action: number
  mods: number
  consumedMods: number
  text: string
  plain: string
}

export async function loadReferenceEncoder() {
  const module = readFileSync(createRequire(import.meta.url).resolve('ghostty-web/ghostty-vt.wasm'))
  const { instance } = await WebAssembly.instantiate(module, { env: { log: () => undefined } })
  const core = instance.exports as unknown as Exports
  // A new view each time: when the module's memory grows, the old buffer is detached and a view
  // kept from before would be empty.
  const bytes = () => new Uint8Array(core.memory.buffer)
  const word = (address: number) => new DataView(core.memory.buffer).getUint32(address, true)
  const call = (name: string, ...values: number[]) => core[`ghostty_${name}`]!(...values)
  // The constructor leaves the address of the new object in the slot, and that address is read
  // back from there.
  const create = (name: string) => {
    const slot = call('wasm_alloc_opaque')
    call(name, 0, slot)
    return word(slot)
  }
  const encoder = create('key_encoder_new')
  const event = create('key_event_new')
  const [output, text, value] = [256, 16, 8].map((size) => call('wasm_alloc_u8_array', size)) as [number, number, number]
  const length = call('wasm_alloc_usize')

  return (press: ReferencePress, modes: { applicationCursorKeys: boolean; kittyFlags: number }): string => {
    // The place in this list is the option's number: the cursor key mode goes to option 0, the
    // kitty flags to option 5.
    const options = [modes.applicationCursorKeys ? 1 : 0, 0, 1, 1, 0, modes.kittyFlags]
    options.forEach((setting, option) => {
      bytes()[value] = setting
      call('key_encoder_setopt', encoder, option, value)
    })
    const encoded = new TextEncoder().encode(press.text)
    bytes().set(encoded, text)
    call('key_event_set_action', event, press.action)
    call('key_event_set_key', event, referenceKeys[press.code] ?? 0)
    call('key_event_set_mods', event, press.mods)
    call('key_event_set_consumed_mods', event, press.consumedMods)
    call('key_event_set_unshifted_codepoint', event, press.plain.codePointAt(0) ?? 0)
    // The length counts UTF-8 bytes, not characters: 'é' gives 2. Without text the address is 0,
    // so the bytes of an earlier press are not pointed at.
    call('key_event_set_utf8', event, encoded.length > 0 ? text : 0, encoded.length)
    call('key_encoder_encode', encoder, event, output, 256, length)
    return new TextDecoder().decode(bytes().slice(output, output + word(length)))
  }
}
