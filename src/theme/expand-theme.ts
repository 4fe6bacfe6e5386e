/*
 * Turns a theme with gaps into one where the colours the interface reads are filled in. Surface
 * colours are settled first, because status, syntax, interactive and pull request colours build on
 * them. Each group helper works out fallbacks and lets given values replace them. The functions
 * keep no state and build new objects, and an already expanded theme comes out equal.
 */
import type { ThemeDefinition } from '../contract/themes'
import { definedOnly } from '../lib/defined-only'
import { ensureReadableColor, mixColors, readableForeground, withAlpha } from './colors'
import { resolveSyntaxTokens } from './syntax-tokens'
import type { ExpandedTheme } from './theme-definition'

/** Derives every colour that the theme leaves out. What the theme gives always wins. */
export function expandTheme(theme: ThemeDefinition): ExpandedTheme {
  const { colors, metadata } = theme
  const isDark = metadata.variant === 'dark'
  const surface = expandSurface(colors.surface)
  const status = expandStatus(colors.status, surface.background)
  // The code area takes the page's background and foreground unless the syntax base brings its
  // own. The cursor and the active line number follow this foreground, not that of the surface.
  const syntaxBase = { background: surface.background, foreground: surface.foreground, ...definedOnly(colors.syntax.base) }
  // Anything else in the theme and its colours is carried along by the spreads; the groups named
  // after them replace the sparse ones.
  return {
    ...theme,
    colors: {
      ...colors,
      primary: expandPrimary(colors.primary, surface.background, isDark),
      surface,
      interactive: expandInteractive(colors, surface, syntaxBase.foreground),
      status,
      syntax: {
        base: syntaxBase,
        tokens: resolveSyntaxTokens({ base: syntaxBase, tokens: colors.syntax.tokens }),
        highlights: expandHighlights(colors.syntax.highlights ?? {}, status, surface.mutedForeground, syntaxBase.foreground),
      },
      pr: {
        open: status.success,
        draft: surface.mutedForeground,
        blocked: blockedColor(status.warning, surface.mutedForeground),
        merged: mergedColor(isDark),
        closed: status.error,
        ...definedOnly(colors.pr ?? {}),
      },
    },
  }
}

/** Quieter than a warning: in the list of sessions that colour is for what waits for the user. */
export function blockedColor(warning: string, mutedForeground: string): string {
  // The weight is the share of the first colour: 35% warning and 65% muted. With #f2c55c and
  // #999ca4 the red part is 242 × 0.35 + 153 × 0.65, about 184.
  return mixColors(warning, mutedForeground, 0.35)
}

/** The one pull request state whose colour no other colour of a theme stands for. */
export function mergedColor(isDark: boolean): string {
  return isDark ? '#8957e5' : '#8250df'
}

/**
 * The sparse groups as they come in; Expanded has the same groups after filling.
 */
type Given = ThemeDefinition['colors']
type Expanded = ExpandedTheme['colors']

function expandPrimary(primary: Given['primary'], background: string, isDark: boolean): Expanded['primary'] {
  // Hover and active move away from the base, lighter on dark themes and darker on light ones,
  // active twice as far as hover.
  const towards = isDark ? '#ffffff' : '#000000'
  return {
    foreground: readableForeground(primary.base, background),
    hover: mixColors(primary.base, towards, 0.9),
    active: mixColors(primary.base, towards, 0.8),
    ...definedOnly(primary),
  }
}

function expandSurface(surface: Given['surface']): Expanded['surface'] {
  // The given values are spread last so that they win. A plain spread would also copy keys set to
  // undefined over the fallbacks, hence definedOnly.
  return {
    elevatedForeground: surface.foreground,
    overlay: withAlpha('#000000', 0.6),
    subtle: surface.muted,
    ...definedOnly(surface),
  }
}

function expandInteractive(colors: Given, surface: Expanded['surface'], syntaxForeground: string): Expanded['interactive'] {
  const { foreground, background } = surface
  const given = definedOnly(colors.interactive)
  // Settled before the return because the text on a selection must be readable on the selection
  // really used, be it given or derived. With foreground #e5e7eb the derived one is #e5e7eb29, as
  // 0.16 × 255 rounds to 41.
  const selection = given.selection ?? withAlpha(foreground, 0.16)
  return {
    borderHover: mixColors(given.border, foreground, 0.7),
    borderFocus: colors.primary.base,
    focus: colors.primary.base,
    focusRing: withAlpha(colors.primary.base, 0.5),
    cursor: syntaxForeground,
    hover: withAlpha(foreground, 0.07),
    active: withAlpha(foreground, 0.12),
    selection,
    selectionForeground: ensureReadableColor(foreground, selection, background),
    ...given,
  }
}

function expandStatus(status: Given['status'], background: string): Expanded['status'] {
  const { error, warning, success, info } = status
  // Keys are listed one by one, so unlike in the other groups an unlisted key does not come
  // through. The opacities become two hex digits: 0.125 gives 20 and 0.314 gives 50, so error
  // #fa6675 gets the background #fa667520.
  return {
    error,
    errorForeground: status.errorForeground ?? readableForeground(error, background),
    errorBackground: status.errorBackground ?? withAlpha(error, 0.125),
    errorBorder: status.errorBorder ?? withAlpha(error, 0.314),
    warning,
    warningForeground: status.warningForeground ?? readableForeground(warning, background),
    warningBackground: status.warningBackground ?? withAlpha(warning, 0.125),
    warningBorder: status.warningBorder ?? withAlpha(warning, 0.314),
    success,
    successForeground: status.successForeground ?? readableForeground(success, background),
    successBackground: status.successBackground ?? withAlpha(success, 0.125),
    successBorder: status.successBorder ?? withAlpha(success, 0.314),
    info,
    infoForeground: status.infoForeground ?? readableForeground(info, background),
    infoBackground: status.infoBackground ?? withAlpha(info, 0.125),
    infoBorder: status.infoBorder ?? withAlpha(info, 0.314),
  }
}

function expandHighlights(
  highlights: NonNullable<Given['syntax']['highlights']>,
  status: Expanded['status'],
  lineNumber: string,
  lineNumberActive: string,
): Expanded['syntax']['highlights'] {
  const given = definedOnly(highlights)
  // These three come first so that the backgrounds tint the colour in use: a theme that gives only
  // diffAdded gets a matching diffAddedBackground, not one made from the success colour.
  const diffAdded = given.diffAdded ?? status.success
  const diffRemoved = given.diffRemoved ?? status.error
  const diffModified = given.diffModified ?? status.info
  return {
    diffAdded,
    diffAddedBackground: withAlpha(diffAdded, 0.125),
    diffRemoved,
    diffRemovedBackground: withAlpha(diffRemoved, 0.125),
    diffModified,
    diffModifiedBackground: withAlpha(diffModified, 0.125),
    lineNumber,
    lineNumberActive,
    ...given,
  }
}
