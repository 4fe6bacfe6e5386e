/*
 * Turns the text of a VS Code theme file into a compact theme of this program. The text is parsed
 * so that entries keep their line numbers, checked against a loose schema, and its colours go
 * through one shared reader that notes the entries it can't use. Colours and token rules then
 * become an editor colour source, from which a full theme is made; the syntax colours are written
 * into that theme in place before it is compacted. Mistakes in form or a missing background end
 * the import with a ThemeImportError, while another unreadable colour is only listed.
 */
import { z } from 'zod'
import { type ThemeDefinition, themeSizeLimit, type ThemeVariant } from '../../contract/themes'
import { isRecord } from '../../lib/is-record'
import { ensureReadableColor, mixColors, parseColor, readableForeground } from '../colors'
import { compactTheme } from '../compact-theme'
import type { ExpandedTheme } from '../theme-definition'
import { ThemeImportError } from '../theme-import-error'
import { type EditorColorSource, mapEditorColors, themeFromEditorColors } from './editor-colors'
import { hasDimText, repairSyntaxContrast } from './readable-code'
import { readThemeText, type ThemeText } from './theme-text'
import { findSyntaxColors, type TokenRule } from './token-colors'

export type ImportedTheme = {
  theme: ThemeDefinition
  /** Some of its text could not be read well, and was given more contrast. */
  isMended: boolean
  /** Entries without a colour that can be read. They count as not given. */
  leftOut: readonly { name: string; line: number }[]
}

const optionalText = z.string().optional().catch(undefined)

/**
 * The object is loose so that unknown keys such as `include` survive for checkFile. A name or type
 * of the wrong kind counts as absent, but `colors` that is no record fails the whole file. The
 * colour values stay unknown here, so one bad value can't reject the rest.
 */
const themeFile = z.looseObject({
  name: optionalText,
  type: z.enum(['dark', 'light', 'hc', 'hc-black', 'hc-light']).optional().catch(undefined),
  colors: z.record(z.string(), z.unknown()).default({}),
  tokenColors: z.unknown().optional(),
  semanticHighlighting: z.boolean().optional().catch(undefined),
  semanticTokenColors: z.record(z.string(), z.unknown()).default({}),
  author: optionalText,
  description: optionalText,
})
type ThemeFile = z.output<typeof themeFile>

/** Makes a theme of ours from a theme file of the editor. Fails with a ThemeImportError that says what is wrong in it. */
export function importVsCodeTheme(text: string, fileName: string): ImportedTheme {
  // Blob counts UTF-8 bytes, not characters, and the check comes first so that an oversized text
  // is not parsed.
  if (new Blob([text]).size > themeSizeLimit) throw new ThemeImportError('size')
  const written = readThemeText(text)
  const file = checkFile(written)
  const leftOut: ImportedTheme['leftOut'][number][] = []
  const readColor = (value: unknown, name: string, path: (string | number)[]): string | undefined => {
    // With these an editor theme takes back what another one gave.
    if (value === undefined || value === null || value === 'default') return undefined
    // The keyword becomes a colour with zero alpha, so it stays a given colour and is not listed
    // as left out.
    if (value === 'transparent') return '#ffffff00'
    if (typeof value === 'string' && parseColor(value)) return value
    leftOut.push({ name, line: written.lineOf(path) })
    return undefined
  }

  // The order shows outside: a fault in the token rules is reported before a missing background,
  // and `leftOut` lists token rules first, then colours, then semantic entries.
  const rules = readTokenRules(file, written, readColor)
  const colors = readColors(file, written, readColor)
  const source = describeSource(file, colors, rules)
  const theme = themeFromEditorColors(source)
  // Only an explicit false switches semantic colours off. In that case their unreadable entries
  // are not listed either.
  const semantic = file.semanticHighlighting === false ? new Map<string, string>() : readSemanticColors(file, readColor)
  // Rules without scopes are held back here, because describeSource has already used them for the
  // text colour.
  const isDim = setSyntaxColors(
    theme,
    source,
    rules.filter(({ scopes }) => scopes.length > 0),
    semantic,
  )

  const { variant } = theme.metadata
  const metadata: ThemeDefinition['metadata'] = {
    id: `vscode-import-${variant}`,
    name: cleanName(file.name) || nameFromFile(fileName),
    variant,
    author: file.author?.trim().slice(0, 200) || undefined,
    description: (file.description ?? '').slice(0, 2000),
    version: '1.0.0',
    tags: ['imported', 'vscode'],
  }
  // A high-contrast theme does not count as mended. For others the interface is judged on a fresh
  // mapping of the source, not on `theme`, whose syntax has been changed by now.
  const isMended = !source.highContrast && (isDim || hasDimText(mapEditorColors(source)))
  return { theme: compactTheme({ metadata, colors: theme.colors }), isMended, leftOut }
}

// ---- reading the file

type ReadColor = (value: unknown, name: string, path: (string | number)[]) => string | undefined

function checkFile(written: ThemeText): ThemeFile {
  const result = themeFile.safeParse(written.value)
  if (!result.success) {
    // Only the first issue is reported. An empty path gives the line of the root and no name.
    const path = (result.error.issues[0]?.path ?? []).filter((part) => typeof part !== 'symbol')
    throw new ThemeImportError('invalid', { kind: 'form', line: written.lineOf(path), name: path.join('.') || undefined })
  }
  const { include, tokenColors } = result.data
  // Either of these refers to another file, and only this one text is at hand.
  if (include !== undefined || typeof tokenColors === 'string') throw new ThemeImportError('include')
  return result.data
}

function readTokenRules({ tokenColors = [] }: ThemeFile, { lineOf }: ThemeText, readColor: ReadColor): TokenRule[] {
  if (!Array.isArray(tokenColors))
    throw new ThemeImportError('invalid', { kind: 'form', line: lineOf(['tokenColors']), name: 'tokenColors' })
  return tokenColors.flatMap((rule: unknown, index) => {
    const settings = isRecord(rule) && isRecord(rule.settings) ? rule.settings : {}
    const path = ['tokenColors', index, 'settings', 'foreground']
    // The colour is read before the rule's shape is checked. A rule that sets only a font style
    // has no foreground, so it drops out without being listed.
    const foreground = readColor(settings.foreground, 'foreground', path)
    if (!isRecord(rule) || !foreground) return []
    // "comment, string" in one text becomes two scopes, just like a list of both. A rule without a
    // scope ends with an empty list, which is how later steps know the colour for all text.
    const scopes = (Array.isArray(rule.scope) ? rule.scope : [rule.scope]).filter((scope) => typeof scope === 'string')
    return {
      scopes: scopes
        .flatMap((scope) => scope.split(','))
        .map((scope) => scope.trim())
        .filter(Boolean),
      foreground,
    }
  })
}

function readColors(file: ThemeFile, { lineOf }: ThemeText, readColor: ReadColor): Record<string, string> {
  // Null counts as missing. An unreadable background throws instead of joining `leftOut`, since
  // the variant and the contrast of the code are judged against it.
  const background = file.colors['editor.background'] ?? undefined
  if (background === undefined) throw new ThemeImportError('background')
  if (typeof background !== 'string' || !parseColor(background)) {
    throw new ThemeImportError('invalid', { kind: 'color', line: lineOf(['colors', 'editor.background']), name: 'editor.background' })
  }
  const entries = Object.entries(file.colors).map(([name, value]) => [name, readColor(value, name, ['colors', name])] as const)
  // Entries without a colour are removed, not kept as undefined, so that spreading and `??` treat
  // them as absent.
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => entry[1] !== undefined))
}

function readSemanticColors({ semanticTokenColors }: ThemeFile, readColor: ReadColor): Map<string, string> {
  const entries = Object.entries(semanticTokenColors).map(([selector, rule]) => {
    const path = ['semanticTokenColors', selector]
    // A selector may hold an object with a foreground or the colour itself; the path follows the
    // form, so the reported line fits.
    return [
      selector,
      isRecord(rule) ? readColor(rule.foreground, selector, [...path, 'foreground']) : readColor(rule, selector, path),
    ] as const
  })
  return new Map(entries.filter((entry): entry is [string, string] => entry[1] !== undefined))
}

// ---- converting

function describeSource({ type }: ThemeFile, given: Record<string, string>, rules: readonly TokenRule[]): EditorColorSource {
  // Present for certain: readColors has thrown otherwise.
  const written = given['editor.background']!
  // A declared type wins. Without one, a background on which white reads best makes the theme
  // dark.
  const isDark = type ? ['dark', 'hc', 'hc-black'].includes(type) : readableForeground(written, '#ffffff') === '#ffffff'
  const variant: ThemeVariant = isDark ? 'dark' : 'light'
  const highContrast = type?.startsWith('hc') ?? false
  const background = mixColors(written, isDark ? '#000000' : '#ffffff', 1)
  const colors: Record<string, string> = { ...given, 'editor.background': background }
  // A given foreground stays. Otherwise the last rule without a scope wins, then the file's
  // general `foreground`, then a colour that can be read on the background.
  colors['editor.foreground'] ??=
    rules.findLast(({ scopes }) => scopes.length === 0)?.foreground ?? given.foreground ?? readableForeground(background, background)
  // The whole window stands on this one, so nothing may shine through.
  const chat = given['chat.list.background']
  if (chat) colors['chat.list.background'] = mixColors(chat, background, 1, background)
  if (highContrast && given.contrastBorder) colors['widget.border'] = given.contrastBorder
  // A light high-contrast theme has the kind "light", so whoever needs to know about high contrast
  // must look at `highContrast`, not at `kind`.
  return { kind: highContrast && isDark ? 'high-contrast' : variant, colors, highContrast }
}

/** Answers whether some of the code could not be read well as the file has it. */
function setSyntaxColors(
  theme: ExpandedTheme,
  { colors, highContrast }: EditorColorSource,
  rules: readonly TokenRule[],
  semantic: ReadonlyMap<string, string>,
): boolean {
  const { syntax } = theme.colors
  const [background, foreground] = [colors['editor.background']!, colors['editor.foreground']!]
  const comment = ensureReadableColor(mixColors(foreground, background, 0.6, background), background, background)
  const found = findSyntaxColors(rules, semantic, { plain: syntax.base.foreground, comment })
  Object.assign(syntax.base, found.base)
  syntax.tokens = found.tokens
  // For high contrast the repair does not run at all, so the code colours found in the file stay
  // as they are.
  return !highContrast && repairSyntaxContrast(theme)
}

// ---- naming

const longestName = 160

/**
 * The second trim is needed because the cut can fall right after a space. A name of blanks only
 * becomes empty, and the caller then uses the file name.
 */
function cleanName(name = ''): string {
  return name
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
    .slice(0, longestName)
    .trim()
}

/**
 * "themes/dusk-color-theme.json" loses its folder, its ending and the suffix, which leaves "dusk".
 * The ending must go first, as the suffix is only matched at the end.
 */
function nameFromFile(fileName: string): string {
  const bare = fileName
    .replace(/^.*[\\/]/, '')
    .replace(/\.(json|jsonc|code-theme)$/i, '')
    .replace(/[-_]color[-_]theme$/i, '')
  return cleanName(bare) || 'VS Code'
}
