/*
 * Checks the colours of code from three sides: which colour a scope ends up with, whether the
 * built-in themes define the variables that the worker's theme refers to, and what diff views do
 * with two themes of one name. The first two need no highlighter, as they read the generated rules
 * and variables directly. The last one loads its modules late and replaces globals, which it puts
 * back at the end.
 */
import { normalizeTheme } from 'shiki/core'
import { expect, test, vi } from 'vitest'
import { builtInThemes } from '../../theme/built-in-themes/built-in-themes'
import { markdownSyntaxVariables } from './syntax-variables'
import { tokenColorsFromSyntax } from './textmate-theme'
import { createVariableTheme } from './variable-theme'

/**
 * Each colour is its own name, so a result says which base colour was picked.
 */
const base = {
  background: 'background',
  foreground: 'foreground',
  comment: 'comment',
  keyword: 'keyword',
  string: 'string',
  number: 'number',
  function: 'function',
  variable: 'variable',
  type: 'type',
  operator: 'operator',
}

// Blank tokens count as missing, whether empty or a single space. Tokens can also get a colour
// before the rules are read: the class rule ends in 'base.function', yet without tokens 'type' is
// expected.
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
  // Searched from the end, because the later of two rules for a scope counts.
  const rule = tokenColorsFromSyntax({ base, tokens }).findLast((candidate) => candidate.scope.includes(scope))
  expect(rule?.settings.foreground).toBe(color)
})

test.each(builtInThemes)('$metadata.id gives a colour to whatever the worker’s markup refers to', (theme) => {
  // Searching the theme as text finds the variables wherever they stand in it.
  const used = JSON.stringify(createVariableTheme()).match(/--md-[\w-]+/g) ?? []
  const given = markdownSyntaxVariables(theme)
  // Only the key has to be there: a variable that the theme leaves undefined still counts as
  // given. A failure lists the missing names.
  expect(used.filter((variable) => !(variable in given))).toEqual([])
})

test('diff views keep the first theme of a name', async () => {
  // Diff views read the user agent when they load.
  vi.stubGlobal('navigator', { userAgent: '' })
  // Imported here and not at the top, where it would load before the user agent is stubbed.
  const { registerCustomTheme } = await import('./diff-themes')
  const { resolveTheme } = await import('@pierre/diffs')
  const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Both themes have the same name, so the background alone tells which one was kept.
  const themeOf = (background: string) => async () => normalizeTheme({ name: 'Mine', colors: { 'editor.background': background } })
  registerCustomTheme('Mine', themeOf('#111111'))
  registerCustomTheme('Mine', themeOf('#222222'))
  // Comparing all calls also shows that the first registration passed without complaint.
  expect(complain.mock.calls).toEqual([['SharedHighlight.registerCustomTheme: theme name already registered', 'Mine']])
  expect(await resolveTheme('Mine')).toMatchObject({ bg: '#111111' })
  complain.mockRestore()
  vi.unstubAllGlobals()
})
