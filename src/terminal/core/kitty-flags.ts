/*
 * Registers handlers with the emulator's parser that answer, push, pop or change the key flags in
 * use, which are the top of the active screen's stack. The handlers look the stack up when a
 * sequence arrives, so a change of screen changes the flags without further steps.
 */
import type { Terminal } from '@xterm/headless'
import { allKittyFlags } from './key-encoder'

const deepestStack = 16
const otherKeys = 4

/** Follows how programs ask for the newer protocol of keys. Each of the two screens has its own settings. */
export class KittyFlags {
  /** The program has asked for modifiers in an older way, which several editors use. */
  tellsModifiers = false
  private stacks = { normal: [0], alternate: [0] }

  constructor(
    private readonly emulator: Terminal,
    answer: (text: string) => void,
  ) {
    const follow = (prefix: string, change: (first: number, second: number) => void) =>
      emulator.parser.registerCsiHandler({ prefix, final: 'u' }, ([first, second]) => {
        change(Number(first ?? 0), Number(second ?? 0))
        return true
      })
    follow('?', () => answer(`\x1b[?${this.current}u`))
    follow('>', (flags) => {
      // Dropping the oldest entry first keeps the stack at 16 and the newest flags on top.
      if (this.stack.length === deepestStack) this.stack.shift()
      this.stack.push(flags & allKittyFlags)
    })
    follow('<', (count) => {
      // A count of 0 or none takes one entry; a count beyond the depth empties the stack, so 0 is
      // put back.
      this.stack.splice(-Math.max(1, count))
      if (this.stack.length === 0) this.stack.push(0)
    })
    follow('=', (flags, mode) => {
      const changed = flags & allKittyFlags
      // With 5 in use, mode 2 and flags 2 give 7, mode 3 and flags 1 give 4.
      const next = mode === 2 ? this.current | changed : mode === 3 ? this.current & ~changed : changed
      this.stack.splice(-1, 1, next)
    })
    emulator.parser.registerCsiHandler({ prefix: '>', final: 'm' }, ([resource, level]) => {
      // Without a resource and level it turns this off.
      if (!resource || resource === otherKeys) this.tellsModifiers = Number(level ?? 0) > 0
      return true
    })
  }

  get current(): number {
    return this.stack.at(-1) ?? 0
  }

  reset(): void {
    this.stacks = { normal: [0], alternate: [0] }
    this.tellsModifiers = false
  }

  private get stack(): number[] {
    return this.stacks[this.emulator.buffer.active.type]
  }
}
