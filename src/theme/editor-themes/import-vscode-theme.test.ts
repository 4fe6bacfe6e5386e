/*
 * Runs importVsCodeTheme on whole theme files as text and checks what comes out: readable colours,
 * the flag for mended text, the names left out and the errors for files it refuses. Four small
 * themes with typical troubles are shared by several tests, and a helper turns objects into file
 * text, so parsing is part of nearly every check. Where the final look matters, the result also
 * goes through expandTheme, as a saved theme does.
 */
import { expect, test } from 'vitest'
import { contrastOf, textPairs } from '../built-in-themes/text-pairs'
import { expandTheme } from '../expand-theme'
import { importVsCodeTheme } from './import-vscode-theme'

/**
 * Colours may be null, and the open record leaves room for tokenColors and whatever else a file
 * holds.
 */
type EditorTheme = { name?: string; type?: string; colors: Record<string, string | null> } & Record<string, unknown>

const write = (theme: EditorTheme | object) => JSON.stringify(theme, null, 2)
/**
 * The file name matters only to themes without a name of their own, so most tests leave it at the
 * default.
 */
const convert = (theme: EditorTheme | object, fileName = 'theme.json') => importVsCodeTheme(write(theme), fileName)

/** Colours as editors have them: dim comments, shouting text, tints that cover the code. */
const dim: EditorTheme = {
  type: 'dark',
  colors: {
    'editor.background': '#002b36',
    'editor.foreground': '#657b83',
    'sideBar.background': '#00212b',
    'input.background': '#003847',
    'button.background': '#2aa19899',
    'editorError.foreground': '#268bd2',
    'list.activeSelectionBackground': '#005a6f',
    'diffEditor.insertedTextBackground': '#00ff0090',
    'gitDecoration.addedResourceForeground': '#1b4d3e',
  },
  tokenColors: [
    { scope: 'comment', settings: { foreground: '#2f4f57' } },
    { scope: ['keyword', 'storage'], settings: { foreground: '#4d5a00' } },
  ],
}
/**
 * On white the link colour has a contrast of about 1.5 and the string colour about 1.2, so both
 * must change a lot.
 */
const glaring: EditorTheme = {
  type: 'light',
  colors: {
    'editor.background': '#ffffff',
    'editor.foreground': '#000000',
    'textLink.foreground': '#ffcc00',
    'terminal.ansiMagenta': '#ff00ff',
  },
  tokenColors: [{ scope: 'string', settings: { foreground: '#ffee88' } }],
}
/**
 * Has no type, and its text already has the greatest contrast there is, 21 to 1.
 */
const black: EditorTheme = { colors: { 'editor.background': '#000', 'editor.foreground': '#fff' } }
/**
 * A background of medium brightness leaves little room in either direction; the text starts at
 * about 3 to 1. The focus border is translucent.
 */
const middle: EditorTheme = {
  type: 'dark',
  colors: { 'editor.background': '#3f4451', 'editor.foreground': '#8a90a0', focusBorder: '#4f566680' },
}

/** A tint on a row that is pointed at is a shade stronger than the one its text was made for. */
const readableFrom = 4.4

// The key of each entry becomes the name in the title, so a failure tells which theme it was.
test.each(Object.entries({ dim, glaring, black, middle }))('a theme that is %s can be read everywhere afterwards', (_name, file) => {
  const unreadable = textPairs(expandTheme(convert(file).theme)).filter((pair) => contrastOf(pair) < readableFrom)
  // Compares descriptions with an empty list instead of counting, so that a failure prints each
  // unreadable pair with its contrast.
  expect(unreadable.map((pair) => `${pair.what}: ${pair.text} on ${pair.on} is ${contrastOf(pair).toFixed(2)}`)).toEqual([])
})

test('says whether text had to change, keeps the colours that can be read, and leaves high contrast as it is', () => {
  // In the order of the list: only black needs no change to its text.
  expect([dim, glaring, black, middle].map((file) => convert(file).isMended)).toEqual([true, true, false, true])
  // Readable from the start, so the very same values have to come out. The link colour is expected
  // as the primary one because no button colour is given.
  const colors = { 'editor.background': '#101418', 'editor.foreground': '#c8ced4', 'textLink.foreground': '#7fb4ff' }
  const tokenColors = [{ scope: 'string', settings: { foreground: '#9ccc9c' } }]
  const fine = convert({ colors, tokenColors })
  expect(fine.isMended).toBe(false)
  expect(fine.theme.colors).toMatchObject({
    surface: { background: '#101418', foreground: '#c8ced4' },
    primary: { base: '#7fb4ff' },
    syntax: { base: { string: '#9ccc9c' } },
  })

  // The background is black for both types, yet "hc-light" must give a light theme: the type
  // decides, not the background. Text stays pure white and contrastBorder becomes the border.
  const strong = { 'editor.background': '#000000', 'editor.foreground': '#ffffff', contrastBorder: '#6fc3df' }
  for (const [type, variant] of [
    ['hc', 'dark'],
    ['hc-light', 'light'],
  ]) {
    const { theme } = convert({ type, colors: strong })
    expect([theme.metadata.variant, theme.colors.surface.foreground, theme.colors.interactive.border]).toEqual([
      variant,
      '#ffffff',
      '#6fc3df',
    ])
  }
  // The counterpart: white on black without a high contrast type is not kept as pure white.
  expect(expandTheme(convert(black).theme).colors.surface.foreground).not.toBe('#ffffff')
})

test('an error is red and nothing else', () => {
  const errorOf = (color: string) =>
    convert({ colors: { 'editor.background': '#101418', 'editorError.foreground': color } }).theme.colors.status.error
  // A red is kept. Blue is no error colour and the last one is fully transparent, so both give way
  // to the same red.
  expect(['#e8a0a0', '#4488ff', '#ff77aa00'].map(errorOf)).toEqual(['#e8a0a0', '#e07777', '#e07777'])
})

test('finds the colours of code as the editor does', () => {
  // JSON.stringify drops an undefined scope, so that rule reaches the importer without one.
  const rule = (scope: string | string[] | undefined, foreground: string) => ({ scope, settings: { foreground } })
  // Specific rules stand before general ones on purpose: "keyword.control" must not colour all
  // keywords, nor "string.quoted" all strings. Scopes appear as a list, as a text with commas and
  // with a parent in front.
  const file = {
    colors: { 'editor.background': '#000000' },
    tokenColors: [
      rule(undefined, '#dddddd'),
      rule('keyword.control', '#aaaaff'),
      rule('keyword', '#bbbbff'),
      rule('constant, entity.name', '#ffbbbb'),
      rule(['string.quoted'], '#bbffbb'),
      rule('string', '#ccffcc'),
      rule('source.css entity.name.tag', '#ffffff'),
    ],
    semanticTokenColors: { parameter: { foreground: '#ffddaa', italic: true }, '*.readonly': '#aaffff', type: 'none' },
  }
  // Later keys win, so a test can switch off a single setting of the file.
  const code = (more: object) => expandTheme(convert({ ...file, ...more }).theme).colors.syntax
  const { base, tokens } = code({})
  expect(base).toMatchObject({ keyword: '#bbbbff', string: '#ccffcc', function: '#ffbbbb', number: '#ffbbbb', operator: '#bbbbff' })
  // The constant gets its colour from "*.readonly", and the import keyword from "keyword.control".
  // The tag takes that of "entity.name", since the white rule asks for a CSS parent.
  expect(tokens).toMatchObject({ parameter: '#ffddaa', constant: '#aaffff', tag: '#ffbbbb', keywordImport: '#aaaaff' })
  // Without semantic colours the same tokens go back to the scope rules, and a parameter looks
  // like any variable.
  expect(code({ semanticHighlighting: false }).tokens).toMatchObject({ constant: '#ffbbbb', parameter: base.variable })
})

test('reads comments and trailing commas, and names what it left out', () => {
  const text =
    '\uFEFF// Mine\n{ "name": " My\\n theme ", /* all */\n "colors": {\n  "editor.background": "#102030cc",\n  "focusBorder": "blueish",\n }, }'
  const { theme, leftOut } = importVsCodeTheme(text, 'x.json')
  expect(theme.metadata).toMatchObject({ id: 'vscode-import-dark', name: 'My theme', variant: 'dark' })
  // The background loses its alpha "cc", as there is nothing behind it to shine through.
  expect(theme.colors.surface.background).toBe('#102030')
  expect(leftOut).toEqual([{ name: 'focusBorder', line: 5 }])

  const nameOf = (fileName: string) => convert(black, fileName).theme.metadata.name
  // Folders and endings go, in capitals too. When nothing is left of the name, "VS Code" takes its
  // place.
  expect(['./themes/Dusk-color-theme.JSON', 'dawn.code-theme', '-color-theme.json'].map(nameOf)).toEqual(['Dusk', 'dawn', 'VS Code'])
})

test.each<[string, string, object]>([
  ['a missing comma', '{\n "name": "a"\n "colors": {}\n}', { code: 'invalid', problem: { kind: 'comma', line: 3 } }],
  ['an open end', '{\n "colors": {\n', { code: 'invalid', problem: { kind: 'end', line: 3 } }],
  ['another language', '<plist>', { code: 'invalid', problem: { kind: 'syntax', line: 1 } }],
  ['nothing', '', { code: 'invalid' }],
  ['a list of colours', '{\n "colors": []\n}', { code: 'invalid', problem: { kind: 'form', line: 2, name: 'colors' } }],
  [
    'a background in words',
    '{\n "colors": {\n  "editor.background": "dark" } }',
    { code: 'invalid', problem: { kind: 'color', line: 3, name: 'editor.background' } },
  ],
  ['no background', '{ "colors": { "editor.background": null } }', { code: 'background' }],
  ['another file', '{ "include": "./base.json", "colors": {} }', { code: 'include' }],
  ['token colours elsewhere', '{ "colors": { "editor.background": "#000" }, "tokenColors": "./dark.tmTheme" }', { code: 'include' }],
  ['too much', `{ "name": "${'é'.repeat(270_000)}" }`, { code: 'size' }],
])('refuses %s and says where', (_name, text, error) => {
  // Compares just the fields listed in the table, so the empty file is checked for its code alone.
  expect(() => importVsCodeTheme(text, 'theme.json')).toThrow(expect.objectContaining(error))
})
