import type { IBufferCell, Terminal } from '@xterm/headless'

// The emulator keeps to itself some of what a screen needs. This is the only file that reaches into it; a test checks
// every name, so that an update of the package can't break the terminal unseen.

type Disposable = { dispose: () => void }

export type ColorRequest = {
  /** 0 asks for the colour, 1 sets it, 2 restores it. */
  type: 0 | 1 | 2
  /** 0 to 255, then foreground, background and cursor. Left out: all 256. */
  index?: number
  color?: [number, number, number]
}

type Core = {
  writeSync: (data: string) => void
  _writeBuffer: { _isSyncWriting: boolean }
  _inputHandler: { onColor: (listener: (requests: ColorRequest[]) => void) => Disposable }
  _oscLinkService: { getLinkData: (id: number) => { uri: string } | undefined }
  registerCsiHandler: (id: { final: string }, handler: (sequence: { params: Int32Array }) => boolean) => Disposable
  buffer: { scrollTop: number; scrollBottom: number }
  coreService: {
    isCursorHidden: boolean
    decPrivateModes: { cursorStyle?: 'block' | 'underline' | 'bar'; cursorBlink?: boolean }
  }
  coreMouseService: { activeEncoding: 'DEFAULT' | 'SGR' | 'SGR_PIXELS' }
}

type RawCell = { content: number; fg: number; bg: number; extended: { urlId: number } }

function coreOf(terminal: Terminal): Core {
  return (terminal as unknown as { _core: Core })._core
}

/**
 * Unlike the public `write`, it is done when it returns, so that a resize right after it finds the text in place. Whatever
 * a program writes, the page goes on: output that can't be read is left out.
 */
export function writeAtOnce(terminal: Terminal, text: string): void {
  const core = coreOf(terminal)
  try {
    core.writeSync(text)
  } catch (error) {
    console.error('[terminal] some output could not be read', error)
  } finally {
    // After an error thrown on the way, the emulator would ignore whatever is written later.
    core._writeBuffer._isSyncWriting = false
  }
}

/**
 * A program may ask for two thousand million new lines. No result differs from what fills the screen once, but the page
 * would hang meanwhile.
 */
export function limitRepetitions(terminal: Terminal): void {
  const limits: [finals: string, limit: () => number][] = [
    ['LMST', () => terminal.rows],
    ['IZ@PX', () => terminal.cols],
    ['b', () => terminal.cols * terminal.rows],
  ]
  for (const [finals, limit] of limits) {
    for (const final of finals) {
      coreOf(terminal).registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0] ?? 0, limit())
        return false
      })
    }
  }
}

/**
 * Clearing the screen in a shell loses nothing: the rows go up out of sight. The emulator does the same to a program that
 * scrolls only a part of the screen, and would leave the rest as it was.
 */
export function keepClearedRows(terminal: Terminal): void {
  const core = coreOf(terminal)
  core.registerCsiHandler({ final: 'J' }, () => {
    const { scrollTop, scrollBottom } = core.buffer
    terminal.options.scrollOnEraseInDisplay =
      terminal.buffer.active.type === 'normal' && scrollTop === 0 && scrollBottom === terminal.rows - 1
    return false
  })
}

export function onColorRequests(terminal: Terminal, listener: (requests: ColorRequest[]) => void): void {
  coreOf(terminal)._inputHandler.onColor(listener)
}

export function readCursor(terminal: Terminal) {
  const { isCursorHidden, decPrivateModes } = coreOf(terminal).coreService
  return {
    isVisible: !isCursorHidden,
    style: decPrivateModes.cursorStyle ?? 'block',
    isBlinking: decPrivateModes.cursorBlink ?? terminal.options.cursorBlink ?? true,
  }
}

/** A reset forgets to do this. */
export function showCursor(terminal: Terminal): void {
  coreOf(terminal).coreService.isCursorHidden = false
}

export function readMouseEncoding(terminal: Terminal): 'DEFAULT' | 'SGR' | 'SGR_PIXELS' {
  return coreOf(terminal).coreMouseService.activeEncoding
}

/** Everything that decides how a cell looks, as three numbers that can be compared. */
export function readRawCell(cell: IBufferCell): RawCell {
  return cell as unknown as RawCell
}

/** The text of the cell is more than one code point, and no part of its numbers. */
export const combinedTextFlag = 0x20_0000
/** Cells of a link say they are underlined; this is the program's own underline. */
export const underlineFlag = 0x1000_0000

export function readLink(terminal: Terminal, cell: IBufferCell): string | null {
  const { urlId } = readRawCell(cell).extended
  return (urlId && coreOf(terminal)._oscLinkService.getLinkData(urlId)?.uri) || null
}
