/*
 * Imports the headless emulator and its grapheme addon once, builds terminals from them, and
 * passes text on to writers registered under a number. `load` has to resolve first, as the
 * constructor is private and needs the modules.
 */
import type { Terminal } from '@xterm/headless'

type PtyWriter = (text: string) => void

/** The emulator's modules, fetched with the first terminal, and the way of each terminal's answers to its shell. */
export class VtRuntime {
  private static loading: Promise<VtRuntime> | undefined

  private readonly writers = new Map<number, PtyWriter>()
  private nextWriterId = 1

  private constructor(private readonly modules: Awaited<ReturnType<typeof importEmulator>>) {}

  /** One for the page. A failed load is tried again by the next terminal. */
  static load(): Promise<VtRuntime> {
    VtRuntime.loading ??= importEmulator().then(
      (modules) => new VtRuntime(modules),
      (error: unknown) => {
        // Cleared before the error goes on: callers that share this promise all see the failure,
        // while a later call starts a new import.
        VtRuntime.loading = undefined
        throw error
      },
    )
    return VtRuntime.loading
  }

  createEmulator(cols: number, rows: number): Terminal {
    const { Terminal, UnicodeGraphemesAddon } = this.modules
    const emulator = new Terminal({
      cols,
      rows,
      scrollback: 10_000,
      cursorBlink: true,
      allowProposedApi: true,
      logLevel: 'off',
    })
    emulator.loadAddon(new UnicodeGraphemesAddon())
    // The addon must be loaded before this line, since it registers the version that is chosen
    // here.
    emulator.unicode.activeVersion = '15-graphemes'
    return emulator
  }

  attachPtyWriter(writer: PtyWriter): number {
    // Numbers are not used twice, so text for a detached writer is dropped and can't reach a newer
    // one.
    const id = this.nextWriterId++
    this.writers.set(id, writer)
    return id
  }

  detachPtyWriter(id: number): void {
    this.writers.delete(id)
  }

  writePty(id: number, text: string): void {
    if (text) this.writers.get(id)?.(text)
  }
}

async function importEmulator() {
  const [{ Terminal }, { UnicodeGraphemesAddon }] = await Promise.all([
    import('@xterm/headless/lib-headless/xterm-headless.mjs'),
    import('@xterm/addon-unicode-graphemes'),
  ])
  return { Terminal, UnicodeGraphemesAddon }
}
