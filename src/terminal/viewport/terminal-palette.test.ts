/*
 * Checks for each built-in theme that the six hues of its terminal palette can be told apart on
 * its background.
 */
import { expect, test } from 'vitest'
import { builtInThemes } from '../../theme/built-in-themes/built-in-themes'
import { colorDistance } from '../../theme/colors'
import { themeToTerminalPalette } from './terminal-palette'

test.each(builtInThemes.map((theme) => [theme.metadata.name, theme] as const))('%s has six colours that look different', (_name, theme) => {
  const { red, green, yellow, blue, magenta, cyan, background } = themeToTerminalPalette(theme)
  const colors = [red, green, yellow, blue, magenta, cyan]
  // Compares each pair once: 5 + 4 + 3 + 2 + 1 = 15 distances.
  const distances = colors.flatMap((color, index) =>
    colors.slice(index + 1).map((other) => colorDistance(color, other, background, background)),
  )
  // The closest pair decides.
  expect(Math.min(...distances.map(Number))).toBeGreaterThan(0.05)
})
