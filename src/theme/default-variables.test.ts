import { expect, test } from 'vitest'
import { getDefaultTheme } from './built-in-themes/built-in-themes'
import { ThemeCssGenerator } from './css-variables'

function linesOf(variant: 'light' | 'dark'): string[] {
  const lines = new ThemeCssGenerator().generate(getDefaultTheme(variant)).replaceAll(' !important', '').split('\n')
  // Of two lines for the same variable the later one counts.
  return [...new Map(lines.map((line) => [line.split(':')[0], line])).values()]
}

// What is drawn before the theme system runs has the default themes' colours. After a change of these themes write the
// file again with `npx vitest run src/theme/default-variables.test.ts -u`.
test('the style sheet begins with the default themes', async () => {
  const light = linesOf('light')
  const dark = linesOf('dark').filter((line) => !light.includes(line))
  await expect(`:root {\n${light.join('\n')}\n}\n\n.dark {\n${dark.join('\n')}\n}\n`).toMatchFileSnapshot('./default-variables.css')
})
