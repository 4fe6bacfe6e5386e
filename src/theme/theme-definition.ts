import type { ThemeDefinition } from '../contract/themes'

export type { ThemeDefinition, ThemeVariant } from '../contract/themes'

type Colors = ThemeDefinition['colors']
type Complete<Group, Open extends keyof Group = never> = Required<Omit<Group, Open>> & Pick<Group, Open>

/** Every colour of the code by the name of its token; known names are listed in resolveSyntaxTokens. */
export type SyntaxTokens = Record<string, string>

/** A theme in which every colour that can be derived is there. All that the interface draws with has this form. */
export type ExpandedTheme = Omit<ThemeDefinition, 'colors'> & {
  colors: Pick<Colors, 'chat' | 'markdown' | 'tools'> & {
    primary: Complete<Colors['primary'], 'muted'>
    surface: Complete<Colors['surface']>
    interactive: Complete<Colors['interactive']>
    status: Complete<Colors['status']>
    syntax: {
      base: Complete<Colors['syntax']['base']>
      tokens: SyntaxTokens
      highlights: Complete<NonNullable<Colors['syntax']['highlights']>>
    }
    pr: Complete<NonNullable<Colors['pr']>>
  }
}
