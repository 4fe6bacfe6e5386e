import type { ThemeRegistration } from 'shiki/core'
import { resolveSyntaxTokens } from '../../theme/syntax-tokens'
import type { ExpandedTheme } from '../../theme/theme-definition'
import { editorColors, tokenRules } from './textmate-tables'

// Code is coloured with themes made for editors. These functions write one out of a theme of this application.

type Syntax = ExpandedTheme['colors']['syntax']
type SyntaxColors = { base: Syntax['base']; tokens?: Syntax['tokens'] }
type ThemeColors = Omit<ExpandedTheme['colors'], 'syntax'> & { syntax: SyntaxColors & { highlights?: Partial<Syntax['highlights']> } }
type Group = Partial<Record<string, string>>

export type TokenColor = { name: string; scope: string[]; settings: { foreground?: string; fontStyle?: string } }

/** Colours may be variables of CSS as well. */
export function tokenColorsFromSyntax(syntax: SyntaxColors): TokenColor[] {
  const groups = { base: syntax.base, tokens: resolveSyntaxTokens(syntax) }
  return tokenRules.map(([name, colors, scope, fontStyle]) => {
    const foreground = firstColor(groups, colors.map((color) => (color.includes('.') ? color : `tokens.${color}`)))
    return { name, scope, settings: { ...(foreground && { foreground }), ...(fontStyle && { fontStyle }) } }
  })
}

/** The record has the name that people see, which two themes may share. */
export function textMateThemeFromAppTheme({ metadata, colors }: { metadata: ExpandedTheme['metadata']; colors: ThemeColors }) {
  const { surface, interactive, status, primary, syntax } = colors
  const groups = { surface, interactive, status, primary, base: syntax.base, highlights: syntax.highlights ?? {} }
  const entries = editorColors.flatMap(([names, keys]) => {
    const color = firstColor(groups, names)
    return color ? keys.map((key) => [key, color] as const) : []
  })
  const theme = {
    name: metadata.name,
    type: metadata.variant,
    colors: { ...Object.fromEntries(entries), 'editor.findMatchHighlightBackground': withAlphaDigits(syntax.base.type, 'cc') },
    tokenColors: tokenColorsFromSyntax(syntax),
  }
  return theme satisfies ThemeRegistration
}

/** The first of the named colours that isn't missing or blank. */
function firstColor(groups: Record<string, Group>, names: string[]): string | undefined {
  for (const path of names) {
    const [group = '', name = ''] = path.split('.')
    const color = groups[group]?.[name]
    if (color?.trim()) return color
  }
  return undefined
}

/** Only colours written as six or eight hex digits can take them; others stay as they are. */
export function withAlphaDigits(color: string, alpha: string): string {
  return /^[\da-f]{2}$/i.test(alpha) && /^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(color) ? color.slice(0, 7) + alpha : color
}
