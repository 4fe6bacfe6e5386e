/*
 * Finds the colours of code in an editor theme's rules. Each kind of token has a list of semantic
 * names and scopes, which are tried in order until one has a colour. The base colours are worked
 * out first, with plain text or the comment colour as the last resort, and the finer tokens then
 * fall back on them. Nothing is kept between calls, and the rules are not changed.
 */
import type { ThemeDefinition } from '../../contract/themes'

/** A rule of an editor theme. One without a scope holds for all text. */
export type TokenRule = { scopes: readonly string[]; foreground: string }

type BaseColors = ThemeDefinition['colors']['syntax']['base']

/** By their names in semantic rules, then by their scopes. The first that has a colour counts. */
type Source = { semantic?: readonly string[]; scopes: readonly string[] }

/**
 * The order within each list is the preference. With a rule for `storage` only, `keyword` finds
 * nothing, so keywords take the colour of `storage`.
 */
const baseSources = {
  comment: { semantic: ['comment'], scopes: ['comment', 'comment.line', 'comment.block'] },
  keyword: { semantic: ['keyword'], scopes: ['keyword', 'storage', 'keyword.control', 'storage.type'] },
  string: { semantic: ['string'], scopes: ['string', 'string.quoted', 'string.template'] },
  number: { semantic: ['number'], scopes: ['constant.numeric'] },
  function: { semantic: ['function'], scopes: ['entity.name.function', 'support.function'] },
  variable: { semantic: ['variable'], scopes: ['variable.other.readwrite', 'variable'] },
  type: { semantic: ['type'], scopes: ['entity.name.type', 'support.type', 'support.class'] },
  operator: { semantic: ['operator'], scopes: ['keyword.operator'] },
} satisfies Partial<Record<keyof BaseColors, Source>>

/**
 * A kind without semantic names is looked up by scope alone. What no rule covers gets its fallback
 * in findSyntaxColors.
 */
const tokenSources = {
  className: { semantic: ['class'], scopes: ['entity.name.type.class', 'entity.name.class'] },
  interface: { semantic: ['interface'], scopes: ['entity.name.type.interface'] },
  enum: { semantic: ['enum'], scopes: ['entity.name.type.enum'] },
  method: { semantic: ['method'], scopes: ['entity.name.function.method'] },
  variableProperty: { semantic: ['property'], scopes: ['variable.other.property', 'support.type.property-name'] },
  parameter: { semantic: ['parameter'], scopes: ['variable.parameter'] },
  constant: { semantic: ['variable.readonly', '*.readonly', 'enumMember'], scopes: ['variable.other.constant', 'constant.other'] },
  boolean: { scopes: ['constant.language.boolean', 'constant.language'] },
  punctuation: { scopes: ['punctuation', 'punctuation.separator'] },
  stringEscape: { scopes: ['constant.character.escape'] },
  commentDoc: { scopes: ['comment.block.documentation', 'comment.documentation'] },
  keywordImport: { scopes: ['keyword.control.import', 'keyword.import'] },
  tag: { scopes: ['entity.name.tag'] },
  tagAttribute: { scopes: ['entity.other.attribute-name'] },
} satisfies Record<string, Source>

/** The colours of code, where `plain` and `comment` stand in for what the theme doesn't name. */
export function findSyntaxColors(
  rules: readonly TokenRule[],
  semantic: ReadonlyMap<string, string>,
  { plain, comment }: { plain: string; comment: string },
) {
  // Semantic selectors must match to the letter, so one with a language added, like "variable:ts",
  // is not found. A semantic colour wins over a scope, however exact the scope is.
  const find = ({ semantic: selectors = [], scopes }: Source): string | undefined =>
    selectors.map((selector) => semantic.get(selector)).find(Boolean) ?? scopes.map((scope) => colorOfScope(rules, scope)).find(Boolean)

  const entries = Object.entries(baseSources).map(([name, source]) => [name, find(source) ?? (name === 'comment' ? comment : plain)])
  const base = Object.fromEntries(entries) as Record<keyof typeof baseSources, string>
  const own = (name: keyof typeof tokenSources) => find(tokenSources[name])
  // Set ahead of the table because `enum` falls back on it, as `tagAttribute` does on
  // `variableProperty`. Each of the two may itself be a base colour.
  const className = own('className') ?? base.type
  const variableProperty = own('variableProperty') ?? base.variable
  const tokens = {
    className,
    interface: own('interface') ?? base.type,
    enum: own('enum') ?? className,
    method: own('method') ?? base.function,
    variableProperty,
    parameter: own('parameter') ?? base.variable,
    constant: own('constant') ?? base.number,
    boolean: own('boolean') ?? base.number,
    punctuation: own('punctuation') ?? base.operator,
    stringEscape: own('stringEscape') ?? base.string,
    commentDoc: own('commentDoc') ?? base.comment,
    keywordImport: own('keywordImport') ?? base.keyword,
    tag: own('tag') ?? base.keyword,
    tagAttribute: own('tagAttribute') ?? variableProperty,
  }
  return { base, tokens }
}

/** As in the editor: a rule also holds for all below its scope, the most exact one wins, and of equal ones the last. */
function colorOfScope(rules: readonly TokenRule[], wanted: string): string | undefined {
  let best: { color: string; length: number } | undefined
  for (const { scopes, foreground } of rules) {
    for (const scope of scopes) {
      // The dot keeps the match to whole parts: "string" holds for "string.quoted" but not for
      // "strings". A scope with a space in it, which names nested scopes, matches none of the
      // wanted names.
      const holds = scope === wanted || wanted.startsWith(`${scope}.`)
      // Length measures exactness, since all scopes that hold are beginnings of the same name. For
      // "keyword.control.import" a rule for "keyword.control" (15) beats "keyword" (7) in either
      // order, and `>=` lets the later of two equal ones win.
      if (holds && scope.length >= (best?.length ?? 0)) best = { color: foreground, length: scope.length }
    }
  }
  return best?.color
}
