/*
 * Reads the generated declarations line by line, mostly for the default dark theme, so no page is
 * needed. Variants of that theme are made by spreading it and replacing one part, which leaves the
 * shared object as it was. The last test covers the small helpers for channels, darkening and
 * names.
 */
import { expect, test } from 'vitest'
import { getDefaultTheme } from './built-in-themes/built-in-themes'
import { darken, hexToRgbTriplet, kebabCase, ThemeCssGenerator } from './css-variables'
import type { ExpandedTheme } from './theme-definition'

const dark = getDefaultTheme('dark')

function linesOf(theme: ExpandedTheme): string[] {
  return new ThemeCssGenerator().generate(theme).split('\n')
}

test('writes a variable for each colour, those that a host could have set before in a way that wins', () => {
  const lines = linesOf(dark)
  expect(lines).toContain('  --background: #171515 !important;')
  expect(lines).toContain('  --surface-background: #171515;')
  expect(lines).toContain('  --sidebar-base-rgb: 28 26 25 !important;')
  expect(lines).toContain('  --sidebar-overlay-strong: rgb(28 26 25 / 0.15) !important;')
  expect(lines).toContain('  --syntax-jsx-tag: #e09a6b;')
  // Each line must be one whole declaration; a brace or semicolon inside a value would end it
  // early.
  expect(lines.filter((line) => !/^ {2}--[a-z\d-]+: [^;{}]+;$/.test(line))).toEqual([])
  expect(lines.join()).not.toMatch(/undefined|--font-sans|--transition/)
})

test('writes fonts and durations only where the theme has them', () => {
  const config = { fonts: { mono: '"Fira Code", monospace' } }
  // Lines that the plain theme has too are taken out, which leaves what the fonts add.
  const added = linesOf({ ...dark, config }).filter((line) => !linesOf(dark).includes(line))
  expect(added).toEqual(['  --font-mono: "Fira Code", monospace;', '  --font-family-mono: "Fira Code", monospace;'])
})

test('does without channels where a surface has none', () => {
  // parseColor reads this form but hexToRgbTriplet does not, so the overlay comes from withAlpha:
  // 0.1 × 255 rounds to 26, or 1a.
  const surface = { ...dark.colors.surface, muted: 'rgb(28, 26, 25)' }
  const lines = linesOf({ ...dark, colors: { ...dark.colors, surface } })
  expect(lines.join()).not.toContain('--sidebar-base-rgb')
  expect(lines).toContain('  --sidebar-overlay-soft: #1c1a191a !important;')
})

test('helps itself with colours and names', () => {
  const triplets = ['#abc', ' #11223344 ', '112233', '#12zz56', undefined].map(hexToRgbTriplet)
  expect(triplets).toEqual(['170 187 204', '17 34 51', null, null, null])
  // Twenty percent takes 51 off each channel, so 255 becomes 204, or cc; 5 would fall below zero
  // and stops there.
  expect([darken('#050505', 10), darken('#ffffff', 20), darken('rgb(1,2,3)', 10)]).toEqual(['#000000', '#cccccc', 'rgb(1,2,3)'])
  expect(['commentDoc', 'typeParameter', 'tag'].map(kebabCase)).toEqual(['comment-doc', 'type-parameter', 'tag'])
})
