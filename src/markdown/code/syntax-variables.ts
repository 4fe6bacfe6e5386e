import { resolveSyntaxTokens } from '../../theme/syntax-tokens'
import type { ExpandedTheme } from '../../theme/theme-definition'

export type SyntaxVariables = Record<`--md-${string}`, string | undefined>

const baseNames = ['foreground', 'comment', 'string', 'number', 'keyword', 'operator', 'function', 'type', 'variable'] as const

/**
 * The colours that rendered markup refers to, for the style of an element around it. Another theme means other
 * variables and the same markup.
 */
export function markdownSyntaxVariables({ colors: { syntax, status, markdown = {} } }: ExpandedTheme): SyntaxVariables {
  const { base, highlights } = syntax
  const tokens = resolveSyntaxTokens(syntax)
  return {
    ...Object.fromEntries(baseNames.map((name) => [`--md-syntax-${name}`, base[name]])),
    '--md-syntax-property': tokens.variableProperty || base.variable,
    // Named apart from other strings, so that diffs can tell code within prose.
    '--md-syntax-code': base.string,
    '--md-syntax-inserted': highlights.diffAdded || status.success,
    '--md-syntax-deleted': highlights.diffRemoved || status.error,
    ...Object.fromEntries(Object.entries(tokens).map(([name, color]) => [`--md-token-${name}`, color])),
    // Only what the theme names: these words otherwise look like those around them.
    '--md-inline-code': markdown.inlineCode,
    '--md-inline-code-background': markdown.inlineCodeBackground,
    '--md-italic': markdown.italic,
    '--md-link-hover': markdown.linkHover,
    '--md-list-marker': markdown.listMarker,
  }
}
