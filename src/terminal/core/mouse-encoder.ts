import type { MouseInput } from './terminal-records'

type MouseModes = {
  tracking: 'none' | 'x10' | 'vt200' | 'drag' | 'any'
  encoding: 'DEFAULT' | 'SGR' | 'SGR_PIXELS'
  cols: number
  rows: number
}

const wheelUp = 4

/** What programs call the buttons: left, right, middle, four ways of the wheel, back and forward. */
const buttonCodes: Record<number, number> = { 1: 0, 2: 2, 3: 1, 4: 64, 5: 65, 6: 66, 7: 67, 8: 128, 9: 129 }

/** The report for the program; empty when it didn't ask for this one. */
export function encodeMouse(input: MouseInput, { tracking, encoding, cols, rows }: MouseModes): string {
  const { action, button } = input
  const isWheel = button !== null && button >= wheelUp && button < 8
  if (tracking === 'none') return ''
  if (tracking === 'x10' && (action !== 'press' || isWheel || button === null)) return ''
  if (action === 'motion' && tracking !== 'any' && (tracking !== 'drag' || button === null)) return ''
  if (action === 'release' && isWheel) return ''

  const isInside =
    input.x >= input.paddingLeft &&
    input.x < input.screenWidth - input.paddingRight &&
    input.y >= input.paddingTop &&
    input.y < input.screenHeight - input.paddingBottom
  // A drag goes on outside, to the nearest cell; a plain move there is nothing to the program.
  if (!isInside && action === 'motion' && !input.anyButtonPressed) return ''
  const within = (value: number, count: number) => Math.min(Math.max(0, value), count - 1)
  const left = input.x - input.paddingLeft
  const top = input.y - input.paddingTop
  const col = within(Math.floor(left / input.cellWidth), cols) + 1
  const row = within(Math.floor(top / input.cellHeight), rows) + 1

  const modifiers = tracking === 'x10' ? 0 : (input.mods & 1 ? 4 : 0) + (input.mods & 4 ? 8 : 0) + (input.mods & 2 ? 16 : 0)
  const isUnnamedRelease = action === 'release' && encoding === 'DEFAULT'
  const pressed = button === null || isUnnamedRelease ? 3 : (buttonCodes[button] ?? 3)
  const code = pressed + modifiers + (action === 'motion' ? 32 : 0)
  if (encoding === 'DEFAULT') {
    const parts = [code, col, row].map((value) => value + 32)
    // Beyond this a single byte is no text, and text is all that reaches the shell.
    return parts.some((value) => value > 127) ? '' : `\x1b[M${String.fromCharCode(...parts)}`
  }
  const [x, y] = encoding === 'SGR' ? [col, row] : [Math.max(0, Math.round(left)) + 1, Math.max(0, Math.round(top)) + 1]
  return `\x1b[<${code};${x};${y}${action === 'release' ? 'm' : 'M'}`
}
