/*
 * Checks which values the theme schema accepts and how it rewrites them. Each case puts its values
 * into an otherwise valid theme, so a failed parse can only come from them.
 */
import { expect, test } from 'vitest'
import { themeDefinition } from './themes'

/**
 * Every required base colour is filled in here; if one were missing, the tests that expect a
 * failure would pass for the wrong reason.
 */
function parse({ primary = '#fff', tokens = {}, config = {} }: { primary?: string; tokens?: object; config?: object }) {
  return themeDefinition.safeParse({
    metadata: { id: 'a', name: 'A', variant: 'dark' },
    colors: {
      primary: { base: primary },
      surface: { background: '#111', foreground: '#eee', muted: '#222', mutedForeground: '#aaa', elevated: '#333' },
      interactive: { border: '#444' },
      status: { error: '#f00', warning: '#fa0', success: '#0f0', info: '#00f' },
      syntax: {
        base: {
          comment: '#888',
          keyword: '#f88',
          string: '#8f8',
          number: '#88f',
          function: '#8ff',
          variable: '#eee',
          type: '#ff8',
          operator: '#aaa',
        },
        tokens,
      },
    },
    config,
  })
}

// The padded hex value passes because the schema trims before it checks, and names are compared in
// lower case.
test.each([
  ' #ABCD ',
  'rgb(1, 2, 3)',
  'rgba(1 2 3 / 50%)',
  'hsl(120deg 50% 50%)',
  'oklch(0.7 0.1 200 / .5)',
  'color(display-p3 1 0.5 0)',
  'transparent',
  'RebeccaPurple',
])('%s is a colour', (primary) => {
  expect(parse({ primary }).success).toBe(true)
})

// `rgb(1,2)` fails on its count, as one part must be followed by two or three more.
test.each([
  '',
  '#12345',
  'hello',
  'red;',
  'red} body { display: none',
  'url(https://example.org)',
  'var(--primary)',
  'rgb(1,2)',
  'rgb(url(x), 1, 2)',
  'rgb(1,2,3) url(x)',
  '\\72 ed',
  '</style>',
])('"%s" is none', (primary) => {
  expect(parse({ primary }).success).toBe(false)
})

test('names of tokens become names of variables, so they are plain words', () => {
  expect(parse({ tokens: { jsxTag: '#fff' } }).success).toBe(true)
  expect(parse({ tokens: { 'a: red; } * { color': '#fff' } }).success).toBe(false)
})

test('fonts come out as a clean list of names, durations are plain', () => {
  const config = {
    fonts: { sans: `Fira Sans, 'Noto"; } * { color: red; Sans', system-ui`, mono: '"Fira\n Code",,monospace' },
    transitions: { fast: ' 120ms ', slow: '.2s' },
  }
  const result = parse({ config })
  // Names are split at commas, then stripped of quotes, semicolons, braces and control characters
  // such as the line break. The empty name is dropped, and the generic ones stay unquoted.
  expect(result.data?.config).toEqual({
    fonts: { sans: '"Fira Sans", "Noto  *  color: red Sans", system-ui', mono: '"Fira Code", monospace' },
    transitions: { fast: '120ms', slow: '.2s' },
  })
  // Parsing the result again strips the quotes and puts them back, so nothing changes.
  expect(themeDefinition.parse(result.data)).toEqual(result.data)
  for (const fast of ['ms', '1s; color: red', 'calc(1s)']) expect(parse({ config: { transitions: { fast } } }).success).toBe(false)
})
