/*
 * Changes an expanded editor theme in place until its texts, lines and marked areas keep within
 * set contrast bounds. The surfaces are settled first; from them a shared ground is built, with
 * the ink, the areas text stands on and helpers that move a colour until a test accepts it. Later
 * steps read what earlier ones wrote, so their order matters. The list of areas grows on the way,
 * as marked rows and chat messages join it, and a colour fitted late must therefore be readable on
 * more areas than one fitted early.
 */
import { ensureReadableColor, mixColors, readableForeground, withAlpha } from '../colors'
import { blockedColor } from '../expand-theme'
import type { ExpandedTheme } from '../theme-definition'
import { colorsOn } from './color-search'
import { expectedStateColor, setState, stateNames } from './state-colors'

// Themes made for an editor have too little contrast for panels and lists, or so much that long texts glare.

/** What text must reach on every surface, and what the text that people read at length must. */
const leastText = 4.6
const leastMainText = 7
/**
 * Upper bounds by variant. White on black has a contrast of 21, so such a main text is dimmed to
 * about 13.6 in a dark theme.
 */
const mostText = { dark: 13.6, light: 9 }

/** How far lines and marked areas may stand out from background, muted and elevated surface. */
const mostStanding = {
  dark: {
    border: [1.217, 1.245, 1.117],
    borderHover: [2.304, 2.356, 2.115],
    hover: [1.18, 1.18, 1.18],
    active: [1.25, 1.25, 1.25],
    selection: [1.6, 1.7, 1.45],
    tools: [1.199, 1.207, 1.156],
    divider: [1.41, 1.442, 1.294],
  },
  light: {
    border: [1.268, 1.203, 1.162],
    borderHover: [1.64, 1.557, 1.503],
    hover: [1.18, 1.18, 1.18],
    active: [1.25, 1.25, 1.25],
    selection: [1.6, 1.7, 1.45],
    tools: [1.231, 1.195, 1.171],
    divider: [1.427, 1.355, 1.308],
  },
} as const

/** How opaque the greys of a chosen row are (styles.css). */
const chosenGrey = 0.76
/** How much of the grey of a message lies over the accent colour. */
const messageGrey = { dark: 0.9, light: 0.94 }

/** An editor theme's colours by the editor's own names, such as "editor.background". */
export type EditorColors = Readonly<Record<string, string | undefined>>

const white = '#ffffff'
const black = '#000000'

/** Changes the theme until all of it can be read on its own surfaces. Each step builds on the ones before. */
export function repairThemeContrast(theme: ExpandedTheme, editor: EditorColors, isSkipped: boolean): void {
  if (isSkipped) return
  repairSurfaces(theme)
  // The ground copies the three surface colours, so it must be described after they are repaired;
  // a later change to `surface` would not reach it.
  const ground = describeGround(theme)
  repairTexts(theme, ground)
  repairAccent(theme, ground, editor)
  repairMarkedAreas(theme, ground)
  // States come after the marked areas, so they are fitted to hovered and active rows as well, and
  // before the pull requests, which copy success and error.
  for (const name of stateNames) setState(theme, name, ground.state(name, theme.colors.status[name]))
  // This may raise the main and muted text once more. Tools, markdown and code copy those texts,
  // so they have to follow.
  repairChat(theme, ground, editor)
  repairPullRequests(theme, ground, editor)
  repairTools(theme, ground)
  repairMarkdown(theme, ground, editor)
  repairCode(theme, ground)
}

/** Muted and elevated surfaces differ from the background, but only just. */
function repairSurfaces({ colors: { surface }, metadata: { variant } }: ExpandedTheme): void {
  const { background } = surface
  const { contrast, mix, approach } = colorsOn(background)
  const ink = readableForeground(background, background)
  // On a middle grey even the better of black and white reaches only about 4.58. Asking for 4.6
  // there could never be met, so the demand sinks to what the ink can do.
  const leastInk = Math.min(leastText, contrast(ink, background))

  // Gives a surface that lies on the side of `extreme`, with a contrast to the background between
  // 1.04 and 1.1 where there is room. The last step pulls it back towards the background if the
  // ink would be hard to read on it, so readability goes before visibility.
  const shade = (color: string, extreme: string) => {
    const seen = mix(color, background, 1)
    const [own, ground] = [contrast(seen, black), contrast(background, black)]
    // Contrast with black serves as a measure of lightness. A colour on the wrong side is given
    // up, and the search starts from the background.
    const isOnThisSide = extreme === white ? own > ground : own < ground
    const calm = approach(isOnThisSide ? seen : background, background, (next) => contrast(next, background) <= 1.1)
    // On a black background nothing can be darker: the contrast of black with itself is 1, below
    // 1.04, so the muted surface simply becomes black.
    const hasNoRoom = contrast(extreme, background) < 1.04
    const visible = hasNoRoom ? extreme : approach(calm, extreme, (next) => contrast(next, background) >= 1.04)
    return approach(visible, background, (next) => contrast(ink, next) >= leastInk)
  }
  surface.muted = shade(surface.muted, black)
  // Elevated surfaces go lighter in a dark theme and darker in a light one, whereas the muted one
  // goes darker in both.
  surface.elevated = shade(surface.elevated, variant === 'dark' ? white : black)
  surface.subtle = mix(ink, background, 0.025)
}

type Ground = ReturnType<typeof describeGround>

function describeGround({ colors: { surface }, metadata: { variant } }: ExpandedTheme) {
  const { background, muted, elevated } = surface
  const colors = colorsOn(background)
  const ink = readableForeground(background, background)
  const surfaces = [background, muted, elevated]
  /** Everything that text stands on; marked rows and messages join it. */
  const areas = [...surfaces]
  // Reads `areas` at the time of the call, so the same colour can come out stronger after a later
  // step has added areas.
  const reach = (color: string, least: number) => colors.approach(color, ink, (next) => colors.leastContrast(next, areas) >= least)
  return {
    ...colors,
    ink,
    areas,
    reach,
    readable: (text: string, area: string) => ensureReadableColor(text, area, background),
    // The three limits in `mostStanding` belong to these three surfaces in this order. That is why
    // `surfaces` stays fixed while `areas` grows.
    calm: (color: string, kind: keyof (typeof mostStanding)['dark']) => colors.fade(color, surfaces, mostStanding[variant][kind]),
    state: (name: Parameters<typeof expectedStateColor>[0], color: string | undefined) =>
      reach(expectedStateColor(name, color, background, variant), leastText),
  }
}

function repairTexts({ colors: { surface }, metadata: { variant } }: ExpandedTheme, { contrast, approach, reach }: Ground): void {
  const { background } = surface
  // First lowers a glaring colour, then raises a weak one. The lower bound is applied last and so
  // wins where the two conflict.
  const bound = (color: string, most: number, least: number) =>
    reach(
      approach(color, background, (next) => contrast(next, background) <= most),
      least,
    )
  surface.foreground = bound(surface.foreground, mostText[variant], leastMainText)
  // Uses the foreground just set above. At a contrast of 8 the muted text may reach 5.6; at 13.6
  // the share would be 9.52, so the cap of 6 holds.
  surface.mutedForeground = bound(surface.mutedForeground, Math.min(6, 0.7 * contrast(surface.foreground, background)), leastText)
  surface.elevatedForeground = bound(surface.elevatedForeground, mostText[variant], leastMainText)
}

const accents = ['button.background', 'textLink.foreground', 'activityBarBadge.background', 'list.highlightForeground', 'focusBorder']

function repairAccent(
  { colors: { primary, surface } }: ExpandedTheme,
  { ink, areas, leastContrast, mix, reach }: Ground,
  editor: EditorColors,
): void {
  // The order of `accents` is the order of preference. A button colour with 2.5 on its worst area
  // is passed over for a link colour with 3.4, which the next step then raises to 4.6.
  const accent = accents.map((key) => editor[key]).find((color) => color && leastContrast(color, areas) >= 3)
  primary.base = reach(accent ?? primary.base, leastText)
  primary.foreground = readableForeground(primary.base, surface.background)
  primary.hover = mix(ink, primary.base, 0.08)
  primary.active = mix(ink, primary.base, 0.16)
  primary.muted = withAlpha(primary.base, 0.5)
}

function repairMarkedAreas({ colors: { interactive, primary, surface } }: ExpandedTheme, ground: Ground): void {
  const { ink, areas, contrast, leastContrast, mix, approach, calm } = ground
  // A ring that can hardly be seen on some area gives way to the accent, which must therefore be
  // repaired before.
  if (leastContrast(interactive.focusRing, areas) < 1.1) {
    interactive.focus = interactive.focusRing = interactive.borderFocus = primary.base
  }
  const accentTint = mix(primary.base, surface.background, 0.18)
  // A selection that is too faint moves towards a tint of the accent; the loop below then limits
  // it, like the other marks, so that it doesn't stand out too far.
  interactive.selection = approach(interactive.selection, accentTint, (next) => leastContrast(next, areas) >= 1.1)
  for (const name of ['border', 'borderHover', 'hover', 'active', 'selection'] as const) {
    interactive[name] = calm(interactive[name], name)
  }
  const surfaces = [...areas, surface.subtle]
  // A mark may be translucent, so it is laid over each area to get the colour that is really seen.
  const rowsWith = (mark: string) => surfaces.map((area) => mixColors(mark, area, 1, area))
  // The greys of a chosen row are thinner shades of its own text.
  const canBeRead = (text: string) => rowsWith(interactive.selection).every((row) => contrast(mix(text, row, chosenGrey), row) >= leastText)
  // Starts at the main text and moves towards the ink until even its 76 % shade reaches 4.6 on the
  // selected rows.
  interactive.selectionForeground = approach(surface.foreground, ink, canBeRead)
  // Adds the subtle surface and four rows each for hover and active, which makes twelve areas of
  // three. Selected rows stay out, because they have a text colour of their own.
  areas.push(surface.subtle, ...rowsWith(interactive.hover), ...rowsWith(interactive.active))
}

function repairChat({ colors, metadata: { variant } }: ExpandedTheme, ground: Ground, editor: EditorColors): void {
  const { chat, surface, primary, interactive } = colors
  // Without chat colours no message area is added, and the texts keep the values they had.
  if (!chat) return
  const { background } = surface
  const { ink, areas, contrast, mix, approach, reach, readable, calm } = ground
  const leastInk = Math.min(leastText, contrast(ink, background))
  const isApart = (next: string) => contrast(next, background) >= 1.12
  const towardsInk = approach(background, ink, isApart)
  // The message grey normally steps from the background towards the ink. If that leaves the ink
  // too little contrast, it steps the other way.
  const grey = contrast(ink, towardsInk) >= leastInk ? towardsInk : approach(background, ink === white ? black : white, isApart)
  const isMessageArea = (next: string) => contrast(next, background) >= 1.1 && contrast(ink, next) >= leastInk
  // Starts with a little accent in the grey and gives it up step by step until the area is visible
  // and the ink can be read on it.
  chat.userMessageBackground = approach(mix(grey, primary.base, messageGrey[variant]), grey, isMessageArea)
  areas.push(chat.userMessageBackground)

  // Needed again because the areas have grown since repairTexts: without it the main text could
  // fall below 7 on a hovered row or a message.
  surface.foreground = reach(surface.foreground, leastMainText)
  surface.mutedForeground = reach(surface.mutedForeground, leastText)
  chat.userMessage = readable(surface.foreground, chat.userMessageBackground)
  chat.assistantMessage = surface.foreground
  chat.timestamp = chat.typing = surface.mutedForeground
  chat.avatarForeground = editor['chat.avatarForeground'] ?? surface.foreground
  chat.slashCommandBackground = editor['chat.slashCommandBackground'] ?? primary.base
  chat.slashCommandForeground = editor['chat.slashCommandForeground'] ?? readableForeground(chat.slashCommandBackground, background)
  chat.inputWorkingBorderColor1 = editor['chat.inputWorkingBorderColor1'] ?? primary.base
  chat.inputWorkingBorderColor2 = editor['chat.inputWorkingBorderColor2'] ?? primary.hover
  chat.inputWorkingBorderColor3 = editor['chat.inputWorkingBorderColor3'] ?? primary.muted
  chat.divider = calm(chat.divider ?? interactive.border, 'divider')
}

function repairPullRequests({ colors: { pr, status, surface } }: ExpandedTheme, { state }: Ground, editor: EditorColors): void {
  pr.open = status.success
  pr.closed = status.error
  pr.draft = surface.mutedForeground
  // The terminal's yellow is used only if its hue lies between 40 and 65, else the common orange
  // takes its place.
  pr.blocked = blockedColor(state('blocked', editor['terminal.ansiYellow']), surface.mutedForeground)
  pr.merged = state('merged', editor['terminal.ansiMagenta'])
}

function repairTools({ colors: { tools, surface, interactive } }: ExpandedTheme, { calm }: Ground): void {
  if (!tools) return
  tools.border = calm(tools.border ?? interactive.border, 'tools')
  tools.title = surface.foreground
  tools.description = tools.icon = surface.mutedForeground
}

function repairMarkdown({ colors }: ExpandedTheme, { ink, mix, reach, readable, calm }: Ground, editor: EditorColors): void {
  const { markdown, surface, interactive, primary } = colors
  if (!markdown) return
  markdown.bold = mix(ink, surface.foreground, 0.12)
  markdown.italic = surface.foreground
  markdown.blockquote = surface.mutedForeground
  markdown.blockquoteBorder = calm(markdown.blockquoteBorder ?? interactive.border, 'divider')
  markdown.hr = calm(markdown.hr ?? interactive.border, 'divider')
  // The file's own link colour comes first, even where another colour was chosen as the accent.
  markdown.link = reach(editor['textLink.foreground'] ?? primary.base, leastText)
  markdown.linkHover = reach(editor['textLink.activeForeground'] ?? primary.hover, leastText)
  markdown.listMarker = withAlpha(primary.base, 0.6)
  markdown.inlineCodeBackground = surface.subtle
  markdown.inlineCode = readable(reach(editor['textPreformat.foreground'] ?? primary.base, leastText), surface.subtle)
}

function repairCode({ colors: { syntax, surface, tools } }: ExpandedTheme, { contrast, mix, approach, reach, readable }: Ground): void {
  const { background } = surface
  const { highlights } = syntax
  // Counts of changed lines stand in lists, too.
  for (const name of ['diffAdded', 'diffRemoved', 'diffModified'] as const) highlights[name] = reach(highlights[name], leastText)
  // Without `tools.edit` the values go into an empty object that is thrown away, so no such
  // section is created.
  Object.assign(tools?.edit ?? {}, { added: highlights.diffAdded, removed: highlights.diffRemoved, modified: highlights.diffModified })
  const area = mix(syntax.base.background, background, 1)
  // Code keeps its own background only up to a contrast of 1.1 with the window. The text below is
  // fitted to the result, so the two lines can't be swapped.
  syntax.base.background = approach(area, background, (next) => contrast(next, background) <= 1.1)
  syntax.base.foreground = readable(surface.foreground, syntax.base.background)
}
