/*
 * Shrinks a theme by comparing it with what expandTheme makes of its base colours and deleting the
 * matches from the parsed result. The plain groups go first, then the syntax colours, then the
 * highlights and pull request colours, which are expanded anew from what is left. Colours under
 * test are kept out of the theme that is expanded, since otherwise they could be compared with
 * themselves.
 */
import { baseColorNames, themeDefinition, type ThemeDefinition } from '../contract/themes'
import { expandTheme } from './expand-theme'
import { resolveSyntaxTokens } from './syntax-tokens'

type Colors = ThemeDefinition['colors']
type Group = Record<string, string | undefined>

/**
 * The theme without the colours that expandTheme derives to the same value: what is worth saving.
 * Fails with the schema's error when the theme is none.
 */
export function compactTheme(theme: ThemeDefinition): ThemeDefinition {
  const compact = themeDefinition.parse(theme)
  const { colors } = compact
  const derived = expandTheme({ metadata: compact.metadata, colors: baseColorsOf(colors) }).colors

  for (const name of ['primary', 'surface', 'interactive', 'status'] as const) {
    dropDerived(colors[name], derived[name], baseColorNames[name])
  }
  // Only these two can go here: the other names have nothing to match, and undefined equals no
  // colour.
  dropDerived(colors.syntax.base, { background: colors.surface.background, foreground: colors.surface.foreground })
  // Takes the base from derived, as the theme's own may just have lost its background and
  // foreground.
  dropDerivedTokens(colors.syntax, derived.syntax.base)

  if (colors.syntax.highlights) {
    const { diffAdded, diffRemoved, diffModified } = colors.syntax.highlights
    const kept = { ...colors, syntax: { ...colors.syntax, highlights: { diffAdded, diffRemoved, diffModified } } }
    const { highlights } = expandTheme({ ...compact, colors: kept }).colors.syntax
    dropDerived(colors.syntax.highlights, highlights, ['diffAdded', 'diffRemoved', 'diffModified'])
  }
  if (colors.pr) dropDerived(colors.pr, expandTheme({ ...compact, colors: { ...colors, pr: undefined } }).colors.pr)
  return compact
}

/**
 * Copies syntax.base, so that later deletions from the theme don't reach the object handed to
 * expandTheme.
 */
function baseColorsOf({ primary, surface, interactive, status, syntax }: Colors): Colors {
  const { background, foreground, muted, mutedForeground, elevated } = surface
  const { error, warning, success, info } = status
  return {
    primary: { base: primary.base },
    surface: { background, foreground, muted, mutedForeground, elevated },
    interactive: { border: interactive.border },
    status: { error, warning, success, info },
    syntax: { base: { ...syntax.base } },
  }
}

/**
 * Compares the texts apart from letter case: #FFF equals #fff but not #ffffff, so a colour written
 * in another form is kept.
 */
function isSameColor(one: string | undefined, other: string | undefined): boolean {
  return one !== undefined && one.toLowerCase() === other?.toLowerCase()
}

function dropDerived(group: Group, derived: Group, kept: readonly string[] = []): void {
  for (const name of Object.keys(group)) {
    if (!kept.includes(name) && isSameColor(group[name], derived[name])) delete group[name]
  }
}

/** Tokens follow each other, so each is compared with what the ones still there would give it. */
function dropDerivedTokens(syntax: Colors['syntax'], base: Parameters<typeof resolveSyntaxTokens>[0]['base']): void {
  const { tokens } = syntax
  if (!tokens) return
  // The entries are listed once, while the others are read from what still remains. If two tokens
  // would give each other the same colour, the first goes and the second is then judged without
  // it.
  for (const [name, color] of Object.entries(tokens)) {
    const { [name]: _, ...others } = tokens
    const derived: Group = resolveSyntaxTokens({ base, tokens: others })
    if (isSameColor(color, derived[name])) delete tokens[name]
  }
  if (Object.keys(tokens).length === 0) delete syntax.tokens
}
