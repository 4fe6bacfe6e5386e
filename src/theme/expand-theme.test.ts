/*
 * Checks that a sparse theme is filled in by expandTheme and stripped again by compactTheme. The
 * cases start from baseOnly, a dark theme without optional colours, and swap in groups through
 * withColors. Expected values are literal hex results, so a changed mixing weight or opacity in
 * the expansion shows up here.
 */
import { expect, test } from 'vitest'
import type { ThemeDefinition } from '../contract/themes'
import { builtInThemes } from './built-in-themes/built-in-themes'
import { compactTheme } from './compact-theme'
import { expandTheme } from './expand-theme'

const baseOnly: ThemeDefinition = {
  metadata: { id: 'base', name: 'Base', variant: 'dark' },
  colors: {
    primary: { base: '#6796f5' },
    surface: { background: '#1e1f22', foreground: '#e5e7eb', muted: '#18191b', mutedForeground: '#999ca4', elevated: '#27282b' },
    interactive: { border: '#303238' },
    status: { error: '#fa6675', warning: '#f2c55c', success: '#639d69', info: '#4199c8' },
    syntax: {
      base: {
        comment: '#7a7e85',
        keyword: '#cf8e6d',
        string: '#6aab73',
        number: '#2aacb8',
        function: '#6aa2d7',
        variable: '#e5e7eb',
        type: '#a6bb77',
        operator: '#d0d0d0',
      },
    },
  },
}

/**
 * The merge goes one level deep: a group that is passed replaces the whole group of baseOnly, so
 * callers spread the old group when they change one key of it.
 */
function withColors(colors: Partial<ThemeDefinition['colors']>): ThemeDefinition {
  return { ...baseOnly, colors: { ...baseOnly.colors, ...colors } }
}

test('derives what a theme leaves out', () => {
  const { colors } = expandTheme(withColors({ primary: { base: '#6796f5', hover: '#FFFFFF' } }))
  // The given hover stays as typed, while active is mixed as 80% base and 20% white: for red, 103
  // × 0.8 + 255 × 0.2 = 133.4, which is 85 in hex.
  expect(colors.primary).toEqual({ base: '#6796f5', foreground: '#000000', hover: '#FFFFFF', active: '#85abf7' })
  expect(colors.surface).toMatchObject({ overlay: '#00000099', subtle: '#18191b', elevatedForeground: '#e5e7eb' })
  expect(colors.interactive).toMatchObject({ focus: '#6796f5', hover: '#e5e7eb12', selection: '#e5e7eb29', cursor: '#e5e7eb' })
  expect(colors.status).toMatchObject({ errorBackground: '#fa667520', errorBorder: '#fa667550' })
  expect(colors.syntax.tokens).toMatchObject({ jsxTag: '#cf8e6d', keywordImport: '#d0d0d0', constant: '#2aacb8' })
  expect(colors.pr).toMatchObject({ open: '#639d69', draft: '#999ca4', merged: '#8957e5' })
})

test('lets related tokens follow a given one', () => {
  // The last key belongs to no known group of tokens; it must come through untouched.
  const tokens = { class: '#111111', punctuation: '#222222', tag: '#333333', method: '#444444', ofAnotherLanguage: '#555555' }
  const expanded = expandTheme(withColors({ syntax: { ...baseOnly.colors.syntax, tokens } }))
  expect(expanded.colors.syntax.tokens).toMatchObject({
    ...tokens,
    className: '#111111',
    enum: '#111111',
    tagBracket: '#222222',
    jsxTag: '#333333',
    methodCall: '#444444',
  })
})

test('expanding twice changes nothing, and compacting gives back what was given', () => {
  const expanded = expandTheme(baseOnly)
  // The second pass finds each derived colour already given, and given colours win.
  expect(expandTheme(expanded)).toEqual(expanded)
  const { success: diffAdded, error: diffRemoved, info: diffModified } = baseOnly.colors.status
  const highlights = { diffAdded, diffRemoved, diffModified }
  // The three diff colours stay in the compact form although they equal the status colours,
  // whereas pr is emptied.
  expect(compactTheme(expanded)).toEqual(withColors({ syntax: { ...baseOnly.colors.syntax, highlights }, pr: {} }))

  for (const theme of builtInThemes) expect(expandTheme(compactTheme(theme))).toEqual(theme)
})

test('keeps what differs and drops what differs only in letter case', () => {
  // The derived hover is #76a1f6 and subtle falls back to muted, so both differ here only in case.
  // Primary muted has no derived counterpart and must stay.
  const given = withColors({
    primary: { base: '#6796f5', muted: '#6796f580', hover: '#76A1F6', active: '#123456' },
    surface: { ...baseOnly.colors.surface, subtle: '#18191B' },
  })
  // A deep copy, since a shallow one would share the nested groups and hide a change made to them.
  const before = structuredClone(given)
  expect(compactTheme(given).colors).toMatchObject({ primary: { base: '#6796f5', muted: '#6796f580', active: '#123456' } })
  expect(compactTheme(given).colors.primary).not.toHaveProperty('hover')
  expect(compactTheme(given).colors.surface).toEqual(baseOnly.colors.surface)
  expect(given).toEqual(before)
  expect(() => compactTheme(withColors({ primary: { base: 'url(x)' } }))).toThrow()
})
