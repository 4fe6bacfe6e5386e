import { expect, test } from 'vitest'
import { builtInThemes, getDefaultTheme } from './built-in-themes'
import { contrastOf, textPairs } from './text-pairs'

const readableFrom = 4.5

/** The colours of this theme are given as they are, and some kinds of its text are dimmer. The rest must hold there, too. */
const dimmer: Record<string, RegExp> = {
  'slatewater-dark': /^(code|changes|pull request|markdown quote|text muted|text link)/,
}

test.each(builtInThemes.map((theme) => [theme.metadata.name, theme] as const))('%s can be read everywhere', (_name, theme) => {
  const unreadable = textPairs(theme).filter((pair) => contrastOf(pair) < readableFrom && !dimmer[theme.metadata.id]?.test(pair.what))
  expect(unreadable.map((pair) => `${pair.what}: ${pair.text} on ${pair.on} is ${contrastOf(pair).toFixed(2)}`)).toEqual([])

  const { surface, interactive } = theme.colors
  for (const on of [surface.background, surface.muted, surface.elevated]) {
    expect(contrastOf({ what: 'keyboard focus', text: interactive.focus, on })).toBeGreaterThanOrEqual(3)
  }
})

test('offers as many light themes as dark ones, each with a name of its own', () => {
  const variants = builtInThemes.map(({ metadata }) => metadata.variant)
  expect(variants.filter((variant) => variant === 'light').length).toBe(variants.length / 2)
  expect(new Set(builtInThemes.flatMap(({ metadata }) => [metadata.id, metadata.name])).size).toBe(builtInThemes.length * 2)
  // The first script of every page paints these before it knows the theme.
  expect([getDefaultTheme('light'), getDefaultTheme('dark')].map((theme) => theme.colors.surface.background)).toEqual([
    '#fffdf4',
    '#171515',
  ])
})
