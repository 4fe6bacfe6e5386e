/*
 * Holds the table that ties TextMate scopes to colours of the theme, as data without any logic. A
 * rule names its colours instead of holding values, so one table serves every theme, and the names
 * are checked against the theme's own types at compile time. Order carries meaning twice: among
 * the colours of a rule and among the rules. For example, 'meta.preprocessor' stands under both
 * 'macros' and 'preprocessor', so swapping those two rules would change its colour. The imports
 * are types only, so loading the table loads no theme code.
 */
import type { resolveSyntaxTokens } from '../../theme/syntax-tokens'
import type { ExpandedTheme } from '../../theme/theme-definition'

/**
 * Taken from the theme definition by index, so a base colour that is added or renamed there
 * changes the names allowed here as well, and a rule that still uses an old name no longer
 * compiles.
 */
type Colors = ExpandedTheme['colors']
/**
 * Turns the keys of an object type into dotted names: the group 'base' and a key 'comment' give
 * 'base.comment'. The prefix tells a base colour from a token of the same name, so whoever looks
 * up a colour has to tell the two forms apart. Intersecting with string leaves out number and
 * symbol keys; a symbol could not stand in a template literal type.
 */
type Keys<Group extends string, Of> = `${Group}.${keyof Of & string}`

/** A colour of a token, or one of the few that all others come from. */
export type SyntaxColorName = keyof ReturnType<typeof resolveSyntaxTokens> | Keys<'base', Colors['syntax']['base']>

/**
 * The colours go from the nearest to the most general. With 'className' blank and 'class' set, a
 * class name takes the colour of 'class'. Each rule in the table ends in a 'base.' name, so that a
 * theme which sets few tokens still has a colour to give; keep that when adding a rule, as the
 * type would also accept a list without one, or an empty list. The scopes share whatever colour is
 * found, so a scope that needs a different fallback needs its own rule. The font style is optional
 * and can only be 'bold'; 'functions' is the one rule that sets it.
 */
type TokenRule = [name: string, colors: SyntaxColorName[], scopes: string[], fontStyle?: 'bold']

/** Which colour the parts of code get. The first colour that the theme has is taken; of two rules for a scope the later one counts. */
export const tokenRules: TokenRule[] = [
  ['plain', ['base.foreground'], ['source', 'support.type.property-name.css']],
  ['classes', ['className', 'class', 'base.function'], ['entity.name.type.class']],
  ['interfaces', ['interface', 'base.type'], ['entity.name.type.interface', 'entity.name.type']],
  ['structs', ['struct', 'base.function'], ['entity.name.type.struct']],
  ['enums', ['enum', 'base.function'], ['entity.name.type.enum']],
  ['keys', ['key', 'base.function'], ['meta.object-literal.key', 'support.type.property-name']],
  ['methods', ['method', 'base.function'], ['entity.name.function.method', 'meta.function.method']],
  ['functions', ['base.function'], ['entity.name.function', 'support.function', 'meta.function-call.generic'], 'bold'],
  ['variables', ['base.variable'], ['variable', 'meta.variable', 'variable.other.object.property']],
  ['variablesOther', ['variableOther', 'base.variable'], ['variable.other.object', 'variable.other.readwrite.alias']],
  ['globalVariables', ['variableGlobal', 'base.number'], ['variable.other.global', 'variable.language.this']],
  ['localVariables', ['variableLocal', 'base.variable'], ['variable.other.local']],
  ['parameters', ['parameter', 'base.foreground'], ['variable.parameter', 'meta.parameter']],
  ['properties', ['variableProperty', 'base.variable'], ['variable.other.property', 'meta.property']],
  ['strings', ['base.string'], ['string', 'string.other.link', 'markup.inline.raw.string.markdown']],
  ['stringEscapeSequences', ['stringEscape', 'base.foreground'], ['constant.character.escape', 'constant.other.placeholder']],
  ['keywords', ['base.keyword'], ['keyword']],
  ['keywordsControl', ['keywordImport', 'base.operator'], ['keyword.control.import', 'keyword.control.from', 'keyword.import']],
  ['storageModifiers', ['storageModifier', 'base.keyword'], ['storage.modifier', 'keyword.modifier', 'storage.type']],
  ['comments', ['base.comment'], ['comment', 'punctuation.definition.comment']],
  ['docComments', ['commentDoc', 'base.comment'], ['comment.documentation', 'comment.line.documentation']],
  ['numbers', ['base.number'], ['constant.numeric']],
  ['booleans', ['boolean', 'base.type'], ['constant.language.boolean', 'constant.language.json']],
  ['operators', ['base.operator'], ['keyword.operator']],
  ['macros', ['macro', 'base.keyword'], ['entity.name.function.preprocessor', 'meta.preprocessor']],
  ['preprocessor', ['preprocessor', 'label', 'base.number'], ['meta.preprocessor']],
  ['urls', ['url', 'base.string'], ['markup.underline.link']],
  ['tags', ['tag', 'base.keyword'], ['entity.name.tag']],
  ['jsxTags', ['jsxTag', 'label', 'base.number'], ['support.class.component']],
  ['attributes', ['tagAttribute', 'base.type'], ['entity.other.attribute-name', 'meta.attribute']],
  ['types', ['base.type'], ['support.type']],
  ['constants', ['constant', 'base.foreground'], ['variable.other.constant', 'variable.readonly']],
  ['labels', ['label', 'variableGlobal', 'base.number'], ['entity.name.label', 'punctuation.definition.label']],
  ['namespaces', ['namespace', 'base.type'], ['entity.name.namespace', 'storage.modifier.namespace', 'markup.bold.markdown']],
  ['modules', ['module', 'base.operator'], ['entity.name.module', 'storage.modifier.module']],
  ['typeParameters', ['typeParameter', 'base.function'], ['variable.type.parameter', 'variable.parameter.type']],
  ['exceptions', ['exception', 'label', 'base.number'], ['keyword.control.exception', 'keyword.control.trycatch']],
  ['decorators', ['decorator', 'base.type'], ['meta.decorator', 'punctuation.decorator', 'entity.name.function.decorator']],
  ['calls', ['base.foreground'], ['variable.function']],
  [
    'punctuation',
    ['punctuation', 'base.comment'],
    [
      'punctuation',
      'punctuation.terminator',
      'punctuation.definition.tag',
      'punctuation.separator',
      'punctuation.definition.string',
      'punctuation.section.block',
    ],
  ],
  [
    'yellow',
    ['base.type'],
    [
      'storage.type.numeric.go',
      'storage.type.byte.go',
      'storage.type.boolean.go',
      'storage.type.string.go',
      'storage.type.uintptr.go',
      'storage.type.error.go',
      'storage.type.rune.go',
      'constant.language.go',
      'support.class.dart',
      'keyword.other.documentation',
      'storage.modifier.import.java',
      'punctuation.definition.list.begin.markdown',
      'punctuation.definition.quote.begin.markdown',
      'meta.separator.markdown',
      'entity.name.section.markdown',
    ],
  ],
  [
    'cyan',
    ['base.string'],
    [
      'markup.italic.markdown',
      'support.type.python',
      'variable.legacy.builtin.python',
      'support.constant.property-value.css',
      'storage.modifier.attribute.swift',
    ],
  ],
  ['purple', ['base.number'], ['keyword.channel.go', 'keyword.other.platform.os.swift']],
  ['magenta', ['label', 'variableGlobal', 'base.number'], ['punctuation.definition.heading.markdown']],
]
