/*
 * Builds a complete theme of ours from the colours an editor theme names. The given colours are
 * first filled up with derived ones, then a chain of mappers writes them into a clone of the
 * default theme, and a last step repairs contrast. The mappers run in a fixed order because they
 * share that one clone: accent, borders, states, code and messages fall back on values that
 * earlier mappers have already stored. A lookup function over the filled-up colours is what they
 * all read the editor's side through.
 */
import { ensureReadableColor, parseColor, readableForeground, withAlpha } from '../colors'
import { getDefaultTheme } from '../built-in-themes/built-in-themes'
import type { ExpandedTheme } from '../theme-definition'
import { colorsOn } from './color-search'
import { type EditorColors, repairThemeContrast } from './repair-contrast'
import { setState, stateNames, stateOpacity } from './state-colors'

/**
 * A light theme with strong contrast is written as kind "light" with highContrast set, since the
 * kind "high-contrast" by itself gives the dark variant.
 */
export type EditorColorSource = {
  kind: 'dark' | 'light' | 'high-contrast'
  colors: EditorColors
  highContrast?: boolean
}

/** A theme of ours in the editor's colours, with everything readable. Only its colours are of use. */
export function themeFromEditorColors(source: EditorColorSource): ExpandedTheme {
  // The mapped theme is a fresh clone, so the repair may change it in place. It is handed the
  // colours as given, without those that completeColors derives.
  const theme = mapEditorColors(source)
  repairThemeContrast(theme, source.colors, isHighContrast(source))
  return theme
}

const isHighContrast = ({ kind, highContrast = false }: EditorColorSource) => kind === 'high-contrast' || highContrast

/** The same with the colours as the editor shows them. */
export function mapEditorColors(source: EditorColorSource): ExpandedTheme {
  // Both "dark" and "high-contrast" start from the dark default theme.
  const variant = source.kind === 'light' ? 'light' : 'dark'
  // The mappers assign straight into this object. Without the clone they would repaint the
  // built-in default theme for everyone who uses it.
  const theme = structuredClone(getDefaultTheme(variant))
  const editor = completeColors(source.colors, theme.colors.surface.background)
  // The order of the names is the order of preference. An empty string is passed over like a
  // missing colour, and undefined comes back when no name has one, so callers add their own
  // fallback with ??.
  const first = (...names: string[]) => names.map((name) => editor[name]).find((color) => color)
  // Surfaces come first because the others read them. The accent has to precede the interaction
  // colours, the states have to precede code, whose diff colours fall back on them, and the
  // transcript reuses the results of nearly all of these.
  mapSurfaces(theme, first)
  mapAccent(theme, first)
  mapInteraction(theme, first, isHighContrast(source))
  mapStates(theme, first)
  mapCode(theme, first)
  mapTranscript(theme, first)
  return theme
}

/**
 * Answers the colour of the first name that has one.
 */
type Find = (...names: string[]) => string | undefined

/** Editor themes leave out whatever the editor derives by itself. */
function completeColors(given: EditorColors, defaultBackground: string): Record<string, string | undefined> {
  // Works on a copy, so the caller's colours stay as given; themeFromEditorColors still needs them
  // for the repair.
  const colors: Record<string, string | undefined> = { ...given }
  const background = colors['chat.list.background'] ?? colors['editor.background'] ?? defaultBackground
  const foreground =
    colors['interactive-session.foreground'] ??
    colors.foreground ??
    colors['editor.foreground'] ??
    readableForeground(background, background)
  // The weight is the share of the text colour: 0.03 is almost the background, 0.6 is already
  // closer to the text. Derived areas therefore get lighter in a dark theme and darker in a light
  // one.
  const mix = (weight: number) => colorsOn(background).mix(foreground, background, weight)
  const readable = (text: string, area: string) => ensureReadableColor(text, area, background)
  const hasOne = (...names: string[]) => names.some((name) => colors[name])

  colors.foreground ??= foreground
  colors['sideBar.background'] ??= colors['panel.background'] ?? mix(0.03)
  // Derived only if all three are missing. mapSurfaces takes the first of them it finds, beginning
  // with editorWidget, so a made-up widget colour would otherwise hide a given dropdown or input
  // colour.
  if (!hasOne('editorWidget.background', 'dropdown.background', 'input.background')) {
    colors['editorWidget.background'] = mix(0.04)
    colors['editorWidget.foreground'] ??= readable(foreground, mix(0.04))
  }
  // Text at 60 percent can be too faint on some backgrounds, hence the pass through readable.
  colors.descriptionForeground ??= readable(mix(0.6), background)
  colors['widget.border'] ??= colors['input.border'] ?? colors['panel.border'] ?? mix(0.15)
  colors['toolbar.hoverBackground'] ??= colors['list.hoverBackground'] ?? mix(0.08)
  colors['toolbar.activeBackground'] ??= mix(0.12)
  // The same caution as with the widget: list.activeSelection is the first choice of
  // mapInteraction and would win over a given menu or editor selection.
  if (!hasOne('list.activeSelectionBackground', 'menu.selectionBackground', 'editor.selectionBackground')) {
    colors['list.activeSelectionBackground'] = mix(0.16)
    colors['list.activeSelectionForeground'] ??= readable(foreground, mix(0.16))
  }
  // Replaces a given button.foreground as well, because that one was not paired with the accent
  // chosen here. A theme with just a link colour gets buttons in that colour.
  if (!colors['button.background']) {
    const accent = colors['textLink.foreground'] ?? colors.focusBorder ?? foreground
    colors['button.background'] = accent
    colors['button.foreground'] = readableForeground(accent, background)
  }
  // Has to follow the button block, which makes sure that there is a colour to fall back on.
  colors.focusBorder ??= colors['button.background']
  colors['editorCursor.foreground'] ??= colors['editor.foreground'] ?? foreground
  return colors
}

/**
 * A colour that can't be parsed counts as visible, since the check fails only for an alpha of
 * exactly 0. So "#ff77aa00" is invisible, while "#ff77aa01" is not.
 */
function isVisible(color: string | undefined): color is string {
  return Boolean(color) && color !== 'transparent' && parseColor(color!)?.a !== 0
}

function mapSurfaces({ colors: { surface } }: ExpandedTheme, first: Find): void {
  surface.background = first('chat.list.background', 'editor.background') ?? surface.background
  surface.foreground = first('interactive-session.foreground', 'foreground', 'editor.foreground') ?? surface.foreground
  // Picks one part of the editor and takes both its area and its text from there. With
  // dropdown.background and input.foreground given, the input's text is not put on the dropdown's
  // area.
  const elevated = ['editorWidget', 'dropdown', 'input'].find((name) => first(`${name}.background`))
  surface.elevated = first(`${elevated}.background`) ?? surface.elevated
  surface.elevatedForeground =
    first(`${elevated}.foreground`) ?? ensureReadableColor(surface.foreground, surface.elevated, surface.background)
  surface.muted = first('sideBar.background', 'panel.background') ?? surface.muted
  surface.mutedForeground = first('descriptionForeground', 'input.placeholderForeground') ?? surface.mutedForeground
  // Falls back on the muted area, so that one must be set before.
  surface.subtle = first('textBlockQuote.background') ?? surface.muted
}

function mapAccent({ colors: { primary, surface } }: ExpandedTheme, first: Find): void {
  primary.base = first('button.background', 'textLink.foreground') ?? primary.base
  // One colour serves for both hover and active; without a hover colour the button keeps its base
  // colour in these states.
  primary.hover = primary.active = first('button.hoverBackground') ?? primary.base
  primary.foreground = first('button.foreground') ?? readableForeground(primary.base, surface.background)
  primary.muted = withAlpha(primary.base, 0.5)
}

/**
 * In order of preference; the first visible one becomes the border.
 */
const borders = ['widget.border', 'input.border', 'panel.border', 'sideBar.border', 'editorWidget.border', 'contrastBorder']
/**
 * Beginnings of names: "Background" and "Foreground" are appended, so that an area and its text
 * stay a pair.
 */
const selections = ['list.activeSelection', 'menu.selection', 'editor.selection']

function mapInteraction({ colors, metadata: { variant } }: ExpandedTheme, first: Find, hasStrongBorders: boolean): void {
  const { interactive, surface, primary } = colors
  // completeColors fills in widget.border, which would normally win over contrastBorder at the end
  // of the list. With high contrast contrastBorder is therefore asked first. Transparent borders
  // are skipped in favour of the next name.
  const border = [...(hasStrongBorders ? ['contrastBorder'] : []), ...borders].map((name) => first(name)).find(isVisible)
  interactive.border = border ?? withAlpha(surface.foreground, variant === 'dark' ? 0.25 : 0.2)
  interactive.borderHover = first('toolbar.hoverOutline') ?? interactive.border
  interactive.focus = first('focusBorder', 'inputOption.activeBorder') ?? primary.base
  interactive.borderFocus = interactive.focusRing = interactive.focus

  // A selection that looks like one of the surfaces would be of no use. Equal colours have a
  // contrast of 1, so anything up to 1.01 is passed over: if the list selection equals the side
  // bar, the menu selection is tried next. A colour that can't be parsed is let through, because
  // contrast answers 1 for it too. If none stands out, the first given one is taken.
  const { contrast } = colorsOn(surface.background)
  const surfaces = [surface.background, surface.muted, surface.elevated]
  const given = selections.filter((name) => first(`${name}Background`))
  const canBeSeen = (color: string) => !parseColor(color) || surfaces.every((area) => contrast(color, area) > 1.01)
  const selection = given.find((name) => canBeSeen(first(`${name}Background`)!)) ?? given[0]
  interactive.selection = first(`${selection}Background`) ?? interactive.selection
  interactive.selectionForeground = first(`${selection}Foreground`) ?? surface.foreground

  interactive.cursor = first('editorCursor.foreground') ?? interactive.cursor
  interactive.hover = first('toolbar.hoverBackground', 'list.hoverBackground') ?? interactive.hover
  // Reads the hover colour set just before.
  interactive.active = first('toolbar.activeBackground') ?? interactive.hover
}

const states = {
  error: ['editorError.foreground', 'testing.iconFailed'],
  warning: ['problemsWarningIcon.foreground', 'notificationsWarningIcon.foreground', 'editorWarning.foreground'],
  success: ['testing.iconPassed', 'gitDecoration.addedResourceForeground'],
  info: ['problemsInfoIcon.foreground', 'editorInfo.foreground'],
}
/**
 * There is no entry for success, so its background stays as setState leaves it.
 */
const stateAreas = { error: 'editorError.background', warning: 'editorWarning.background', info: 'editorInfo.background' }

function mapStates(theme: ExpandedTheme, first: Find): void {
  const { status, pr, surface } = theme.colors
  // If the editor names no colour for a state, setState gets the default theme's own.
  for (const name of stateNames) setState(theme, name, first(...states[name]) ?? status[name])
  // After setState, so that nothing it writes can replace an area the editor gives. Invisible
  // areas are ignored.
  for (const name of ['error', 'warning', 'info'] as const) {
    const area = first(stateAreas[name])
    if (isVisible(area)) status[`${name}Background`] = area
  }
  // Pull requests borrow the final state colours, hence after both loops.
  Object.assign(pr, { open: status.success, closed: status.error, draft: surface.mutedForeground })
}

function mapCode({ colors, metadata: { variant } }: ExpandedTheme, first: Find): void {
  const { syntax, surface, primary, status } = colors
  const { base } = syntax
  // Assigns into the existing object, so entries not named here keep the default theme's colour.
  // Numbers and types share the terminal's yellow.
  Object.assign(base, {
    background: first('editor.background') ?? surface.background,
    foreground: first('editor.foreground') ?? surface.foreground,
    comment: first('editorLineNumber.foreground') ?? surface.mutedForeground,
    keyword: first('terminal.ansiBlue') ?? primary.base,
    string: first('textPreformat.foreground', 'terminal.ansiGreen') ?? base.string,
    number: first('terminal.ansiYellow') ?? base.number,
    type: first('terminal.ansiYellow') ?? base.type,
    function: first('terminal.ansiCyan') ?? base.function,
    variable: first('terminal.ansiMagenta') ?? surface.foreground,
    operator: primary.base,
  })
  // Drops the finer token colours that came with the clone; they belong to the default theme and
  // not to the base colours set above.
  syntax.tokens = {}
  // Kept apart because the background below is a tint of this same colour.
  const diffModified = first('gitDecoration.modifiedResourceForeground') ?? status.info
  syntax.highlights = {
    diffAdded: first('chat.linesAddedForeground', 'gitDecoration.addedResourceForeground') ?? status.success,
    diffAddedBackground: first('diffEditor.insertedLineBackground', 'diffEditor.insertedTextBackground') ?? status.successBackground,
    diffRemoved: first('chat.linesRemovedForeground', 'gitDecoration.deletedResourceForeground') ?? status.error,
    diffRemovedBackground: first('diffEditor.removedLineBackground', 'diffEditor.removedTextBackground') ?? status.errorBackground,
    diffModified,
    diffModifiedBackground: withAlpha(diffModified, stateOpacity[variant].tint),
    lineNumber: first('editorLineNumber.foreground') ?? surface.mutedForeground,
    lineNumberActive: first('editorLineNumber.activeForeground') ?? surface.foreground,
  }
}

/** Messages, what stands in them, and the agent's tools. */
function mapTranscript({ colors }: ExpandedTheme, first: Find): void {
  // Works almost entirely with finished results, so it must run last: the tool colours repeat the
  // diff colours of mapCode, for example.
  const { surface, interactive, primary, syntax } = colors
  const { highlights } = syntax
  colors.tools = {
    border: first('chat.requestBorder') ?? interactive.border,
    icon: first('icon.foreground') ?? surface.mutedForeground,
    title: surface.foreground,
    description: withAlpha(surface.mutedForeground, 0.8),
    edit: {
      added: highlights.diffAdded,
      addedBackground: highlights.diffAddedBackground,
      removed: highlights.diffRemoved,
      removedBackground: highlights.diffRemovedBackground,
      modified: highlights.diffModified,
      modifiedBackground: highlights.diffModifiedBackground,
      lineNumber: syntax.base.comment,
    },
  }
  // Both kinds of message share the text colour; the user's is set apart by its bubble, which
  // falls back on the elevated area.
  colors.chat = {
    background: surface.background,
    assistantMessageBackground: surface.background,
    userMessage: surface.foreground,
    assistantMessage: surface.foreground,
    userMessageBackground: first('chat.requestBubbleBackground', 'chat.requestBackground') ?? surface.elevated,
    timestamp: surface.mutedForeground,
    divider: interactive.border,
    typing: first('chat.thinkingShimmer') ?? surface.mutedForeground,
    avatarBackground: first('chat.avatarBackground') ?? surface.background,
    avatarForeground: first('chat.avatarForeground') ?? surface.foreground,
    slashCommandBackground: first('chat.slashCommandBackground') ?? primary.base,
    slashCommandForeground: first('chat.slashCommandForeground') ?? primary.foreground,
    inputWorkingBorderColor1: first('chat.inputWorkingBorderColor1') ?? primary.base,
    inputWorkingBorderColor2: first('chat.inputWorkingBorderColor2') ?? primary.hover,
    inputWorkingBorderColor3: first('chat.inputWorkingBorderColor3') ?? primary.muted,
  }
  // Inline code prefers the editor's background, which can differ from the surface when
  // chat.list.background is given.
  colors.markdown = {
    link: first('textLink.foreground') ?? primary.base,
    linkHover: first('textLink.activeForeground') ?? primary.hover,
    inlineCode: first('textPreformat.foreground') ?? syntax.base.string,
    inlineCodeBackground: first('textPreformat.background', 'editor.background') ?? surface.background,
    blockquote: surface.foreground,
    blockquoteBackground: first('textBlockQuote.background') ?? 'transparent',
    blockquoteBorder: first('textBlockQuote.border') ?? interactive.border,
    listMarker: withAlpha(primary.base, 0.6),
  }
}
