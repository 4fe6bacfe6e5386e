import { findColorOfHue, parseColor, withAlpha } from '../../theme/colors'
import type { ExpandedTheme } from '../../theme/theme-definition'
import type { RgbColor, SurfaceTheme } from '../core/terminal-records'

/** CSS colours by the names that terminals give them. */
export type TerminalPalette = ReturnType<typeof themeToTerminalPalette>

export function themeToTerminalPalette({ colors }: ExpandedTheme, background = colors.surface.background) {
  const { primary, surface, interactive, status, syntax } = colors
  // Programs tell things apart by these names, and a theme may colour code in oranges alone.
  const blue = findColorOfHue(255, [syntax.base.function])
  const magenta = findColorOfHue(330, [syntax.base.keyword, syntax.base.number, syntax.base.function])
  const cyan = findColorOfHue(200, [syntax.base.type, syntax.base.function])
  return {
    background,
    foreground: syntax.base.foreground,
    cursor: interactive.cursor,
    // Like selected text everywhere. The colour of selected rows can hardly be seen on a screen full of text.
    selectionBackground: withAlpha(primary.base, 0.3),
    black: surface.muted,
    red: status.error,
    green: status.success,
    yellow: status.warning,
    blue,
    magenta,
    cyan,
    white: syntax.base.foreground,
    brightBlack: syntax.base.comment,
    brightRed: status.error,
    brightGreen: status.success,
    brightYellow: status.warning,
    brightBlue: blue,
    brightMagenta: magenta,
    brightCyan: cyan,
    brightWhite: surface.elevatedForeground,
  }
}

export function surfaceThemeOf(palette: TerminalPalette): SurfaceTheme {
  const { black, red, green, yellow, blue, magenta, cyan, white } = palette
  const { brightBlack, brightRed, brightGreen, brightYellow, brightBlue, brightMagenta, brightCyan, brightWhite } = palette
  const colors = [
    black,
    red,
    green,
    yellow,
    blue,
    magenta,
    cyan,
    white,
    brightBlack,
    brightRed,
    brightGreen,
    brightYellow,
    brightBlue,
    brightMagenta,
    brightCyan,
    brightWhite,
  ]
  return {
    foreground: readColor(palette.foreground),
    background: readColor(palette.background),
    cursor: readColor(palette.cursor),
    palette: colors.map(readColor),
    selectionBackground: palette.selectionBackground,
  }
}

function readColor(text: string): RgbColor {
  return parseColor(text) ?? readThroughBrowser(text)
}

/** Themes may use every form of colour that CSS has. */
function readThroughBrowser(text: string): RgbColor {
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (!context) return { r: 128, g: 128, b: 128 }
  context.fillStyle = text
  context.fillRect(0, 0, 1, 1)
  const [r = 0, g = 0, b = 0] = context.getImageData(0, 0, 1, 1).data
  return { r, g, b }
}
