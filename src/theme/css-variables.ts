/*
 * Writes an expanded theme as CSS custom properties and installs them in one style element.
 * generate only builds text, joining the lines that the group functions return, and apply alone
 * touches the document. Where the theme leaves an optional colour out, the group functions fill it
 * in from a related colour, often darkened or made translucent. Plain and important lines are
 * mixed, so both the order of the groups and the kind of line decide which value holds when a name
 * is written twice.
 */
import { parseColor, withAlpha } from './colors'
import { blockedColor, mergedColor } from './expand-theme'
import { deriveFaintForeground, deriveReadableColors } from './readable-colors'
import { resolveSyntaxTokens } from './syntax-tokens'
import type { ExpandedTheme } from './theme-definition'
import { typographyVariables } from './typography'

/**
 * apply finds the element of its previous call by this id, so the id must be the same on both
 * sides.
 */
const themeStyleId = 'opencode-theme-variables'

/** Turns a theme into the variables that every style of the interface reads, and puts them on the page. */
export class ThemeCssGenerator {
  /**
   * The order counts: --interactive-selection-foreground is written by the interactive group and
   * again by the readable colours, and of two plain declarations in one block the later wins.
   * --primary-foreground comes twice as well, but there the important line wins wherever it
   * stands, and both carry the same value.
   */
  generate(theme: ExpandedTheme): string {
    return [
      ...generateUtilityVariables(theme),
      ...generatePrimaryColors(theme),
      ...generateSurfaceColors(theme),
      ...generateInteractiveColors(theme),
      ...generateStatusColors(theme),
      ...generatePullRequestColors(theme),
      ...generateSyntaxColors(theme),
      ...generateComponentColors(theme),
      ...generateReadableColors(theme),
      ...generateTypographyVariables(theme),
      ...(theme.config ? generateConfigVariables(theme.config) : []),
    ].join('\n')
  }

  apply(theme: ExpandedTheme): void {
    const root = document.documentElement
    const isDark = theme.metadata.variant === 'dark'
    // Built before the page is changed, so an error in a group leaves the old theme in place.
    const declarations = this.generate(theme)
    const style = document.createElement('style')
    style.id = themeStyleId
    // The declarations are written twice. The bare :root holds whatever classes the page has; the
    // second selector also reaches nested elements with the class dark, or in a light theme
    // outranks a plain :root rule by its extra :not(.dark).
    style.textContent = `:root {\n${declarations}\n}\n\n${isDark ? '.dark' : ':root:not(.dark)'} {\n${declarations}\n}`
    // Both classes are set each time, because the one from the previous theme would otherwise stay
    // beside the new one.
    root.classList.toggle('dark', isDark)
    root.classList.toggle('light', !isDark)
    // The old element goes before the new one with the same id comes in. Appending puts the new
    // one last in the head, where it wins over earlier rules of equal weight.
    document.getElementById(themeStyleId)?.remove()
    document.head.append(style)
    // Holds dark or light, not the id of the theme.
    root.setAttribute('data-theme', theme.metadata.variant)
  }
}

// ---- lines

function line(name: string, value: string): string {
  return `  ${name}: ${value};`
}

/** Wins over what the page's first script and a host put on the document itself. */
function firmLine(name: string, value: string): string {
  return `  ${name}: ${value} !important;`
}

/** One line for each key of a group whose variables are named after the keys. */
function linesOf(prefix: string, group: Record<string, string>, keys = Object.keys(group)): string[] {
  // The keys set the order and also act as a filter: a key of the group that isn't listed gets no
  // variable, and a listed key without a value gets no line instead of the word undefined.
  return keys.flatMap((key) => {
    const value = group[key]
    return value === undefined ? [] : [line(`--${prefix}-${kebabCase(key)}`, value)]
  })
}

/**
 * Splits only where a small letter meets a capital: mutedForeground becomes muted-foreground,
 * while a run of capitals stays together, so userURL becomes user-url.
 */
export function kebabCase(name: string): string {
  return name.replace(/([a-z])([A-Z])/g, '$1-$2').toLowerCase()
}

/**
 * Gives the channels as "170 187 204" for #abc, a form that fits into rgb(... / alpha). Opacity
 * digits are cut off, and text that isn't hex, such as rgb(1, 2, 3), gives null, so callers need
 * another way for it.
 */
export function hexToRgbTriplet(color: string | undefined): string | null {
  const text = color?.trim()
  if (!text?.startsWith('#')) return null
  const digits = text.slice(1)
  const long = digits.length === 3 || digits.length === 4 ? digits.replace(/./g, '$&$&') : digits
  const channels = /^([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(long.length === 8 ? long.slice(0, 6) : long)
  return channels
    ? channels
        .slice(1)
        .map((channel) => parseInt(channel, 16))
        .join(' ')
    : null
}

/**
 * Takes the same amount off each channel, a share of the full range and not of the colour: 20
 * percent is 51, so #ffffff becomes #cccccc. Only hex text is darkened, since its channels are
 * whole; toString(16) would write a channel of 1.5 with a fraction. Other text comes back as it
 * is, and any opacity is dropped.
 */
export function darken(color: string, percent: number): string {
  const parsed = color.startsWith('#') ? parseColor(color) : null
  if (!parsed) return color
  const amount = Math.round(2.55 * percent)
  const channel = (value: number) =>
    Math.max(0, value - amount)
      .toString(16)
      .padStart(2, '0')
  return `#${channel(parsed.r)}${channel(parsed.g)}${channel(parsed.b)}`
}

// ---- groups

function generateUtilityVariables({ metadata, colors }: ExpandedTheme): string[] {
  // Many names share one colour: elevated serves both card and popover, border also serves input,
  // and muted also serves secondary. A change to one of these theme colours therefore moves
  // several parts of the interface at once.
  const { surface, interactive, primary, status } = colors
  return [
    firmLine('--background', surface.background),
    firmLine('--foreground', surface.foreground),
    firmLine('--muted', surface.muted),
    firmLine('--muted-foreground', surface.mutedForeground),
    firmLine('--card', surface.elevated),
    firmLine('--card-foreground', surface.elevatedForeground),
    firmLine('--popover', surface.elevated),
    firmLine('--popover-foreground', surface.elevatedForeground),
    firmLine('--border', interactive.border),
    firmLine('--input', interactive.border),
    firmLine('--primary', primary.base),
    firmLine('--primary-foreground', primary.foreground),
    firmLine('--secondary', surface.muted),
    firmLine('--secondary-foreground', surface.foreground),
    firmLine('--accent', surface.subtle),
    firmLine('--accent-foreground', surface.foreground),
    firmLine('--destructive', status.error),
    firmLine('--destructive-foreground', status.errorForeground),
    firmLine('--ring', interactive.focusRing),
    ...generateSidebarVariables(colors, metadata.variant === 'dark'),
    line('--loading-spinner', primary.base),
    line('--loading-spinner-track', surface.muted),
  ]
}

function generateSidebarVariables({ surface, primary, interactive }: ExpandedTheme['colors'], isDark: boolean): string[] {
  const triplet = hexToRgbTriplet(surface.muted)
  // Channels give text like rgb(28 26 25 / 0.15). Without them withAlpha writes eight hex digits,
  // or hands back the colour with its own opacity when it can't read it.
  const overlay = (alpha: number) => (triplet ? `rgb(${triplet} / ${alpha})` : withAlpha(surface.muted, alpha))
  // A colour without channels leaves its variable undeclared, so that a fallback in var() can
  // apply; an empty or invalid value would not allow that.
  const tripletLine = (name: string, color: string) => {
    const channels = hexToRgbTriplet(color)
    return channels ? [firmLine(name, channels)] : []
  }
  return [
    firmLine('--sidebar-base', surface.muted),
    ...tripletLine('--sidebar-base-rgb', surface.muted),
    firmLine('--sidebar', 'var(--sidebar-base)'),
    firmLine('--sidebar-foreground', surface.mutedForeground),
    firmLine('--sidebar-primary', primary.base),
    firmLine('--sidebar-primary-foreground', primary.foreground),
    firmLine('--sidebar-accent-base', surface.subtle),
    ...tripletLine('--sidebar-accent-base-rgb', surface.subtle),
    firmLine('--sidebar-accent', 'var(--sidebar-accent-base)'),
    firmLine('--sidebar-accent-foreground', surface.foreground),
    firmLine('--sidebar-border', interactive.border),
    ...tripletLine('--sidebar-border-rgb', interactive.border),
    firmLine('--sidebar-ring', interactive.focusRing),
    firmLine('--sidebar-overlay-strong', overlay(isDark ? 0.15 : 0.5)),
    firmLine('--sidebar-overlay-soft', overlay(isDark ? 0.1 : 0.3)),
  ]
}

/**
 * A missing hover or active shade is the base darkened by 10 or 20 percent, so a base that isn't
 * hex keeps the same colour in all three. Muted is the base at half opacity: #6796f5 gives
 * #6796f580.
 */
function generatePrimaryColors({ colors: { primary } }: ExpandedTheme): string[] {
  return [
    line('--primary-base', primary.base),
    line('--primary-hover', primary.hover || darken(primary.base, 10)),
    line('--primary-active', primary.active || darken(primary.base, 20)),
    line('--primary-foreground', primary.foreground),
    line('--primary-muted', primary.muted ?? withAlpha(primary.base, 0.5)),
  ]
}

function generateSurfaceColors({ colors: { surface } }: ExpandedTheme): string[] {
  // A colour added to the surface group gets a variable only once its key is listed here.
  const order = ['background', 'foreground', 'muted', 'mutedForeground', 'elevated', 'elevatedForeground', 'overlay', 'subtle']
  return linesOf('surface', surface, order)
}

function generateInteractiveColors({ colors: { interactive } }: ExpandedTheme): string[] {
  return linesOf('interactive', interactive, [
    'border',
    'borderHover',
    'borderFocus',
    'selection',
    'selectionForeground',
    'focus',
    'focusRing',
    'cursor',
    'hover',
    'active',
  ])
}

/**
 * Builds four keys for each status, such as error, errorForeground, errorBackground and
 * errorBorder; the last one ends up as --status-error-border.
 */
function generateStatusColors({ colors: { status } }: ExpandedTheme): string[] {
  const names = ['error', 'warning', 'success', 'info']
  return linesOf(
    'status',
    status,
    names.flatMap((name) => [name, `${name}Foreground`, `${name}Background`, `${name}Border`]),
  )
}

/**
 * The fallbacks for blocked and merged come from the functions of expand-theme, so both places
 * share one rule. Merged depends on the variant alone, the others on colours of the theme.
 */
function generatePullRequestColors({ metadata, colors: { pr, status, surface } }: ExpandedTheme): string[] {
  return [
    line('--pr-open', pr.open || status.success),
    line('--pr-draft', pr.draft || surface.mutedForeground),
    line('--pr-blocked', pr.blocked || blockedColor(status.warning, surface.mutedForeground)),
    line('--pr-merged', pr.merged || mergedColor(metadata.variant === 'dark')),
    line('--pr-closed', pr.closed || status.error),
  ]
}

/**
 * The base colours are listed by name, but the tokens are not: whatever key resolveSyntaxTokens
 * returns becomes a variable, so jsxTag is written as --syntax-jsx-tag without an entry here.
 */
function generateSyntaxColors({ colors: { syntax } }: ExpandedTheme): string[] {
  return [
    ...linesOf('syntax', syntax.base, [
      'background',
      'foreground',
      'comment',
      'keyword',
      'string',
      'number',
      'function',
      'variable',
      'type',
      'operator',
    ]),
    line('--syntax-line-number', syntax.highlights.lineNumber || syntax.base.comment),
    ...linesOf('syntax', resolveSyntaxTokens(syntax)),
  ]
}

function generateComponentColors(theme: ExpandedTheme): string[] {
  const { chat, surface, interactive } = theme.colors
  return [
    ...generateMarkdownColors(theme),
    line('--chat-user-message-bg', chat?.userMessageBackground ?? surface.elevated),
    line('--chat-divider', chat?.divider ?? interactive.border),
    ...generateToolColors(theme),
  ]
}

/**
 * A theme without markdown colours is treated as an empty group, so each line takes its fallback.
 * The background of inline code has two: the chat's background if there is one, then that of the
 * surface.
 */
function generateMarkdownColors({ colors }: ExpandedTheme): string[] {
  const { surface, interactive, primary, syntax, chat, markdown = {} } = colors
  return [
    line('--markdown-link', markdown.link || primary.base),
    line('--markdown-link-hover', markdown.linkHover || primary.hover || darken(primary.base, 10)),
    line('--markdown-inline-code', markdown.inlineCode || syntax.base.string),
    line('--markdown-inline-code-bg', markdown.inlineCodeBackground || chat?.background || surface.background),
    line('--markdown-blockquote', markdown.blockquote || surface.mutedForeground),
    line('--markdown-blockquote-border', markdown.blockquoteBorder || interactive.border),
    line('--markdown-list-marker', markdown.listMarker || withAlpha(primary.base, 0.6)),
    line('--markdown-bold', markdown.bold || surface.foreground),
    line('--markdown-italic', markdown.italic || withAlpha(surface.foreground, 0.9)),
    line('--markdown-strikethrough', markdown.strikethrough || surface.mutedForeground),
    line('--markdown-hr', markdown.hr || interactive.border),
  ]
}

/**
 * Both tools and the edit group inside it may be missing, hence the two defaults. The backgrounds
 * of edits then follow the status colours: success for added, error for removed, info for
 * modified.
 */
function generateToolColors({ colors: { tools = {}, surface, interactive, status } }: ExpandedTheme): string[] {
  const { edit = {} } = tools
  return [
    line('--tools-border', tools.border || withAlpha(interactive.border, 0.3)),
    line('--tools-icon', tools.icon || surface.mutedForeground),
    line('--tools-title', tools.title || surface.foreground),
    line('--tools-description', tools.description || withAlpha(surface.mutedForeground, 0.6)),
    line('--tools-edit-added-bg', edit.addedBackground || status.successBackground),
    line('--tools-edit-removed-bg', edit.removedBackground || status.errorBackground),
    line('--tools-edit-modified-bg', edit.modifiedBackground || status.infoBackground),
    line('--tools-edit-line-number', edit.lineNumber || withAlpha(surface.mutedForeground, 0.6)),
  ]
}

/**
 * Has to run after the interactive group, as its --interactive-selection-foreground is meant to
 * replace the one written there.
 */
function generateReadableColors(theme: ExpandedTheme): string[] {
  const { tinted, status, selectionForeground } = deriveReadableColors(theme)
  return [
    line('--primary-text', tinted.primary),
    line('--error-text', tinted.error),
    line('--info-text', tinted.info),
    line('--success-text', tinted.success),
    line('--warning-text', tinted.warning),
    line('--status-error-text', status.error),
    line('--status-warning-text', status.warning),
    line('--status-success-text', status.success),
    line('--status-info-text', status.info),
    line('--interactive-selection-foreground', selectionForeground),
  ]
}

/** Sizes of text, and the dimmest of its three greys. */
function generateTypographyVariables(theme: ExpandedTheme): string[] {
  // These names are used as they stand, prefix included, and their values don't depend on the
  // theme.
  return [
    ...Object.entries(typographyVariables).map(([name, value]) => line(name, value)),
    line('--surface-faint-foreground', deriveFaintForeground(theme)),
  ]
}

/**
 * Each text font goes out under two names with one value. An absent or empty entry writes nothing,
 * which leaves the page's own value in force, and since apply replaces the whole element, no font
 * of an earlier theme lingers.
 */
function generateConfigVariables({ fonts = {}, transitions = {} }: NonNullable<ExpandedTheme['config']>): string[] {
  const entries: [name: string, value: string | undefined][] = [
    ['--font-sans', fonts.sans],
    ['--font-family-sans', fonts.sans],
    ['--font-mono', fonts.mono],
    ['--font-family-mono', fonts.mono],
    ['--font-heading', fonts.heading],
    ['--transition-fast', transitions.fast],
    ['--transition-normal', transitions.normal],
    ['--transition-slow', transitions.slow],
  ]
  return entries.flatMap(([name, value]) => (value ? [line(name, value)] : []))
}
