/*
 * Reduces the current theme and the font settings to a flat table of CSS variables for pages. The
 * hook collects the theme, the root size and the two font stacks; the builder maps them to
 * variable names and mixes the button colours. `buildThemeStyleText` later writes the table into a
 * `:root` rule, where the base styles and the page's own rules can use it.
 */
import { useMemo } from 'react'
import { useUIStore } from '../../../shell/ui-store'
import { monoFontStack, uiFontStack } from '../../../theme/fonts/font-options'
import { deriveReadableColors } from '../../../theme/readable-colors'
import type { ExpandedTheme } from '../../../theme/theme-definition'
import { useThemeSystem } from '../../../theme/theme-system'

/**
 * Names must be lower-case letters, digits and hyphens after the two dashes, or
 * `buildThemeStyleText` drops them. It also strips semicolons, braces and angle brackets from
 * values, so no value may depend on those.
 */
export type HtmlRenderThemeSpec = { appearance: 'light' | 'dark'; variables: Record<string, string> }

/** Series after the first must differ from each other whatever the theme is. */
const chartPalettes = {
  light: ['#2f6fa8', '#3d8555', '#9a55a5', '#c2553f', '#238a8a', '#7a7368'],
  dark: ['#7fb2e0', '#8fc48a', '#cf9ad6', '#ef8f7a', '#6cc7c2', '#aaa298'],
}

/** `rem` in pixels, and the two font stacks. */
type Typography = { rem: number; sans: string; mono: string }

function buildHtmlRenderThemeSpec(theme: ExpandedTheme, { rem, sans, mono }: Typography): HtmlRenderThemeSpec {
  const { surface, interactive, primary, status, syntax } = theme.colors
  const appearance = theme.metadata.variant
  const isDark = appearance === 'dark'
  const readable = deriveReadableColors(theme)
  const mix = (color: string, share: number, below = 'transparent') => `color-mix(in srgb,${color} ${share}%,${below})`
  // The dark share comes first. `tint(16, 10)` is 16% of the primary colour over transparent in a
  // dark theme, but 10% mixed into the background in a light one.
  const tint = (dark: number, light: number) => (isDark ? mix(primary.base, dark) : mix(primary.base, light, surface.background))
  // The primary colour leads the chart series and the six palette colours follow, giving
  // `--chart-1` to `--chart-7`. The radius scales with the root size: 16 pixels give 9.
  const variables = {
    '--background': surface.background,
    '--foreground': surface.foreground,
    '--muted': surface.muted,
    '--muted-foreground': surface.mutedForeground,
    '--card': surface.elevated,
    '--card-foreground': surface.elevatedForeground,
    '--border': interactive.border,
    '--primary': primary.base,
    '--primary-foreground': primary.foreground ?? surface.background,
    '--destructive': status.error,
    '--warning': status.warning,
    '--success': status.success,
    '--info': status.info,
    '--code-background': syntax.base.background,
    '--code-foreground': syntax.base.foreground,
    ...Object.fromEntries([primary.base, ...chartPalettes[appearance]].map((color, index) => [`--chart-${index + 1}`, color])),
    '--mv-button-text': readable.tinted.primary,
    '--mv-button-bg': tint(16, 10),
    '--mv-button-hover': tint(22, 16),
    '--mv-button-active': tint(30, 22),
    '--mv-button-border': mix(primary.base, isDark ? 20 : 12),
    '--mv-button-shadow': isDark
      ? `inset 0 1px 0 0 ${mix(surface.foreground, 6)}, 0 1px 1px 0 rgb(0 0 0 / 0.31), 0 2px 5px -2px rgb(0 0 0 / 0.4)`
      : 'inset 0 1px 0 0 rgb(255 255 255 / 0.45), 0 1px 2px 0 rgb(0 0 0 / 0.08)',
    '--mv-button-sheen': isDark ? `linear-gradient(180deg,${mix(surface.foreground, 1)},transparent 50%)` : 'none',
    '--mv-selection': interactive.selection,
    '--mv-selection-foreground': readable.selectionForeground,
    '--mv-rem': `${rem}px`,
    '--radius': `${rem * 0.5625}px`,
    '--font-sans': sans,
    '--font-mono': mono,
  }
  return { appearance, variables }
}

export function useHtmlRenderThemeSpec(): HtmlRenderThemeSpec {
  const { currentTheme } = useThemeSystem()
  // The setting is a percentage: 100 gives 16 pixels, 125 gives 20.
  const rem = useUIStore(({ fontSize }) => (16 * fontSize) / 100)
  const sans = useUIStore(({ uiFont, customUiFont }) => uiFontStack(uiFont, customUiFont))
  const mono = useUIStore(({ monoFont, customMonoFont }) => monoFontStack(monoFont, customMonoFont))
  // The number and the strings compare by value, so the spec keeps its identity until one of them
  // or the theme changes.
  return useMemo(() => buildHtmlRenderThemeSpec(currentTheme, { rem, sans, mono }), [currentTheme, rem, sans, mono])
}
