import type { Terminal } from '@xterm/headless'

let loading: ReturnType<typeof importEmulator> | undefined

/** The modules of the emulator are fetched with the first terminal. A failed load is tried again by the next one. */
export async function createEmulator(cols: number, rows: number): Promise<Terminal> {
  loading ??= importEmulator().catch((error: unknown) => {
    loading = undefined
    throw error
  })
  const { Terminal, UnicodeGraphemesAddon } = await loading
  const emulator = new Terminal({
    cols,
    rows,
    scrollback: 10_000,
    cursorBlink: true,
    allowProposedApi: true,
    logLevel: 'off',
  })
  emulator.loadAddon(new UnicodeGraphemesAddon())
  emulator.unicode.activeVersion = '15-graphemes'
  return emulator
}

async function importEmulator() {
  const [{ Terminal }, { UnicodeGraphemesAddon }] = await Promise.all([
    import('@xterm/headless/lib-headless/xterm-headless.mjs'),
    import('@xterm/addon-unicode-graphemes'),
  ])
  return { Terminal, UnicodeGraphemesAddon }
}
