import { contrastRatio, ensureReadableColor, mixColors, parseColor, readableContrast } from './colors'
import type { ExpandedTheme } from './theme-definition'

/** How much of a colour lies in the tints behind text of that colour. */
const tintWeights = {
  dark: { primary: 0.3, error: 0.2, info: 0.15, success: 0.15, warning: 0.15 },
  light: { primary: 0.22, error: 0.16, info: 0.15, success: 0.15, warning: 0.15 },
}

/** The theme's colours as text: moved just far enough to be read on their own tints and on every surface below them. */
export function deriveReadableColors({ metadata, colors }: ExpandedTheme) {
  const { surface, status, interactive } = colors
  const weights = tintWeights[metadata.variant]

  const onTint = (color: string, weight: number) => {
    const surfaces = [surface.background, surface.elevated, surface.muted]
    return surfaces.reduce(
      (text, below) => ensureReadableColor(text, mixColors(color, below, weight, surface.background), surface.background),
      color,
    )
  }
  const onStatus = (color: string, background: string) => ensureReadableColor(color, background, surface.background)

  return {
    tinted: {
      primary: onTint(colors.primary.base, weights.primary),
      error: onTint(status.error, weights.error),
      info: onTint(status.info, weights.info),
      success: onTint(status.success, weights.success),
      warning: onTint(status.warning, weights.warning),
    },
    status: {
      error: onStatus(status.error, status.errorBackground),
      warning: onStatus(status.warning, status.warningBackground),
      success: onStatus(status.success, status.successBackground),
      info: onStatus(status.info, status.infoBackground),
    },
    selectionForeground: ensureReadableColor(interactive.selectionForeground, interactive.selection, surface.background),
  }
}

/**
 * The dimmest of the three greys of text, for times and counts: muted text, as far back as it can still be read.
 * On a row that is pointed at or chosen it comes forward (styles.css).
 */
export function deriveFaintForeground({ colors: { surface } }: ExpandedTheme): string {
  const { background, muted, subtle, elevated, mutedForeground } = surface
  const backdrops = [background, muted, subtle, elevated].map(parseColor)
  const isReadable = (text: string) => {
    const color = parseColor(text)
    return backdrops.every((below) => color && below && contrastRatio(color, below) >= readableContrast)
  }
  const weights = [0.7, 0.75, 0.8, 0.85, 0.9, 0.95]
  const dimmed = weights.map((weight) => mixColors(mutedForeground, background, weight, background))
  return dimmed.find(isReadable) ?? mutedForeground
}
