import { resolveSyntaxTokens } from '../../theme/syntax-tokens'
import type { ExpandedTheme } from '../../theme/theme-definition'
import { tokenRules } from './textmate-tables'

// Code is coloured with themes made for editors. These functions write one out of a theme of this application.

type Syntax = ExpandedTheme['colors']['syntax']
type SyntaxColors = { base: Syntax['base']; tokens?: Syntax['tokens'] }
type Group = Partial<Record<string, string>>

export type TokenColor = { name: string; scope: string[]; settings: { foreground?: string; fontStyle?: string } }

/** Colours may be variables of CSS as well. */
export function tokenColorsFromSyntax(syntax: SyntaxColors): TokenColor[] {
  const groups = { base: syntax.base, tokens: resolveSyntaxTokens(syntax) }
  return tokenRules.map(([name, colors, scope, fontStyle]) => {
    const foreground = firstColor(
      groups,
      colors.map((color) => (color.includes('.') ? color : `tokens.${color}`)),
    )
    return { name, scope, settings: { ...(foreground && { foreground }), ...(fontStyle && { fontStyle }) } }
  })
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
