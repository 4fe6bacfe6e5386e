/** In characters: how much a window gets when it comes back. */
const longestHistory = 512 * 1024
const pieceLength = 16 * 1024

/** The last output of a terminal. What was dropped is still felt: the modes in which it left the terminal come first. */
export class TerminalHistory {
  #pieces: string[] = []
  #length = 0
  #dropped = new TerminalModes()

  /** Whole escape sequences only: pieces are dropped between two of them. */
  add(output: string): void {
    const last = this.#pieces.at(-1)
    if (last !== undefined && last.length < pieceLength) this.#pieces[this.#pieces.length - 1] = last + output
    else this.#pieces.push(output)
    this.#length += output.length
    while (this.#length > longestHistory && this.#pieces.length > 1) {
      const piece = this.#pieces.shift()!
      this.#length -= piece.length
      this.#dropped.follow(piece)
    }
  }

  get isCut(): boolean {
    return this.#dropped.isChanged
  }

  toString(): string {
    return this.#dropped.toString() + this.#pieces.join('')
  }
}

const modeChange =
  // oxlint-disable-next-line no-control-regex
  /\x1bc|\x1b[=>]|\x1b\[!p|\x1b\[\?([\d;]+)([hl])|\x1b\[([\d;]*)m|\x1b\[(\d*;\d*)r|\x1b([()][0-9A-B])|\x1b\[([<>=][\d;]*[mu])/g

/** The state that output leaves behind beside the text: full screen, mouse, hidden cursor, pasting, colours, scrolled region, keys. */
class TerminalModes {
  #isFollowing = false
  #modes = new Map<string, string>()
  #keypad = ''
  #region = ''
  #colors: string[] = []
  #charsets = new Map<string, string>()
  /** How keys are to be told: programs put their own way on a stack. */
  #keys: string[] = []

  get isChanged(): boolean {
    return this.#isFollowing
  }

  follow(output: string): void {
    this.#isFollowing = true
    for (const [sequence, modes, state, colors, region, charset, keys] of output.matchAll(modeChange)) {
      if (modes !== undefined) for (const mode of modes.split(';')) this.#modes.set(mode, state!)
      else if (colors !== undefined) this.#colors = /^0*(?:;|$)/.test(colors) ? [sequence] : [...this.#colors, sequence].slice(-16)
      else if (region !== undefined) this.#region = sequence
      else if (charset !== undefined) this.#charsets.set(charset[0]!, sequence)
      else if (keys !== undefined) this.#keys = [...this.#keys, sequence].slice(-16)
      else if (sequence === '\x1b=' || sequence === '\x1b>') this.#keypad = sequence
      else this.#reset()
    }
  }

  #reset(): void {
    this.#modes.clear()
    this.#charsets.clear()
    this.#colors = this.#keys = []
    this.#keypad = this.#region = ''
  }

  toString(): string {
    // The change to the other screen comes first, since it clears that.
    const modes = [...this.#modes].sort(([one], [other]) => Number(isScreen(other)) - Number(isScreen(one)))
    return (
      modes.map(([mode, state]) => `\x1b[?${mode}${state}`).join('') +
      this.#region +
      this.#keypad +
      [...this.#charsets.values(), ...this.#keys, ...this.#colors].join('')
    )
  }
}

function isScreen(mode: string): boolean {
  return ['47', '1047', '1049'].includes(mode)
}
