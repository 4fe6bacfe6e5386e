import { normalizeTheme } from 'shiki/core'
import { describe, expect, test, vi } from 'vitest'
import { builtInThemes } from '../../theme/built-in-themes/built-in-themes'
import { markdownSyntaxVariables } from './syntax-variables'
import { textMateThemeFromAppTheme, tokenColorsFromSyntax, withAlphaDigits } from './textmate-theme'
import { createVariableTheme } from './variable-theme'

const base = {
  background: 'background', foreground: 'foreground', comment: 'comment', keyword: 'keyword', string: 'string',
  number: 'number', function: 'function', variable: 'variable', type: 'type', operator: 'operator',
}

test.each<[scope: string, tokens: Record<string, string>, color: string]>([
  ['keyword.control.import', {}, 'operator'],
  ['variable.language.this', {}, 'string'],
  ['entity.name.type.class', {}, 'type'],
  ['entity.name.type.class', { class: 'mine' }, 'mine'],
  ['entity.name.type.class', { class: 'mine', className: 'nearer' }, 'nearer'],
  ['entity.name.type.class', { class: 'mine', className: ' ' }, 'mine'],
  ['punctuation.separator', { punctuation: 'mine' }, 'mine'],
  ['comment.documentation', { punctuation: 'mine' }, 'comment'],
  ['variable.parameter', { stringEscape: 'mine' }, 'mine'],
  ['variable.parameter', { stringEscape: 'other', parameter: 'mine' }, 'mine'],
  ['support.class.component', { jsxTag: '', label: '' }, 'number'],
])('the colour of %s with %o is that of %s', (scope, tokens, color) => {
  const rule = tokenColorsFromSyntax({ base, tokens }).findLast((candidate) => candidate.scope.includes(scope))
  expect(rule?.settings.foreground).toBe(color)
})

describe('an editor theme out of each theme of the application', () => {
  test.each(builtInThemes)('$metadata.id', (theme) => {
    const { name, type, colors, tokenColors } = textMateThemeFromAppTheme(theme)
    expect({ name, type }).toEqual({ name: theme.metadata.name, type: theme.metadata.variant })
    expect(Object.keys(colors)).toHaveLength(151)
    expect(tokenColors.every(({ settings }) => settings.foreground)).toBe(true)
    // Whatever the worker's markup refers to has a colour.
    const used = JSON.stringify(createVariableTheme()).match(/--md-[\w-]+/g) ?? []
    const given = markdownSyntaxVariables(theme)
    expect(used.filter((variable) => !(variable in given))).toEqual([])
  })

  test('takes the colours of states where there are none for differences', () => {
    const [theme] = builtInThemes
    if (!theme) throw new Error('There are no themes')
    const { status, syntax, surface } = theme.colors
    const { colors } = textMateThemeFromAppTheme({ ...theme, colors: { ...theme.colors, syntax: { base: syntax.base } } })
    expect(colors).toMatchObject({
      'terminal.ansiRed': status.error, 'terminal.ansiGreen': status.success, 'terminal.ansiBlue': status.info,
      'diffEditor.insertedTextBackground': status.successBackground, 'editorLineNumber.activeForeground': surface.foreground,
    })
  })
})

test.each([
  ['#123456', 'cc', '#123456cc'],
  ['#12345678', 'cc', '#123456cc'],
  ['#123', 'cc', '#123'],
  ['red', 'cc', 'red'],
  ['#123456', 'c', '#123456'],
])('%s with alpha %s is %s', (color, alpha, expected) => {
  expect(withAlphaDigits(color, alpha)).toBe(expected)
})

test('diff views keep the first theme of a name', async () => {
  // They read it when they load.
  vi.stubGlobal('navigator', { userAgent: '' })
  const { registerCustomTheme, themeResolver } = await import('./diff-themes')
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
  const themeOf = (background: string) => async () => normalizeTheme({ name: 'Mine', colors: { 'editor.background': background } })
  registerCustomTheme('Mine', themeOf('#111111'))
  registerCustomTheme('Mine', themeOf('#222222'))
  expect(complain.mock.calls).toEqual([['SharedHighlight.registerCustomTheme: theme name already registered', 'Mine']])
  expect(await themeResolver.resolveTheme('Mine')).toMatchObject({ bg: '#111111' })
  complain.mockRestore()
  vi.unstubAllGlobals()
})
