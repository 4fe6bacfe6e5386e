import { compositeOver, parseColor, readableForeground, srgbToOklab, withAlpha } from '../colors'
import type { ExpandedTheme, ThemeVariant } from '../theme-definition'

export const stateNames = ['error', 'warning', 'success', 'info'] as const
type StateName = (typeof stateNames)[number]

/** How opaque the tint behind a state and its border are. */
export const stateOpacity = { dark: { tint: 0.16, border: 0.45 }, light: { tint: 0.12, border: 0.35 } } as const

/** Hues in degrees, and what stands in for a colour outside of them: an error is red in every theme. */
const expected = {
  error: { from: 0, to: 35, dark: '#e07777', light: '#b43b45' },
  warning: { from: 35, to: 100, dark: '#d6b467', light: '#916b17' },
  success: { from: 105, to: 170, dark: '#80b888', light: '#357b47' },
  info: { from: 185, to: 275, dark: '#83afe0', light: '#366eaa' },
  blocked: { from: 40, to: 65, dark: '#d99464', light: '#a65b25' },
  merged: { from: 285, to: 325, dark: '#b79bd9', light: '#8255b0' },
} as const

/** The colour itself where people take it for this state, else a common one. */
export function expectedStateColor(
  name: keyof typeof expected,
  color: string | undefined,
  background: string,
  variant: ThemeVariant,
): string {
  const { from, to, [variant]: fallback } = expected[name]
  const hue = color === undefined ? null : hueOf(color, background)
  return color !== undefined && hue !== null && hue >= from && hue <= to ? color : fallback
}

function hueOf(color: string, background: string): number | null {
  const [parsed, backdrop] = [parseColor(color), parseColor(background)]
  if (!parsed || !backdrop) return null
  const { a, b } = srgbToOklab(compositeOver(parsed, backdrop))
  return ((Math.atan2(b, a) * 180) / Math.PI + 360) % 360
}

/** Writes a state's colour with the text on it, its tint and its border. */
export function setState({ colors: { status, surface }, metadata: { variant } }: ExpandedTheme, name: StateName, color: string): void {
  status[name] = color
  status[`${name}Foreground`] = readableForeground(color, surface.background)
  status[`${name}Background`] = withAlpha(color, stateOpacity[variant].tint)
  status[`${name}Border`] = withAlpha(color, stateOpacity[variant].border)
}
