import type { ThemeVariant } from '../../contract/themes'
import { expandTheme } from '../expand-theme'
import type { ExpandedTheme } from '../theme-definition'
import { fernmoorDark, fernmoorLight } from './fernmoor'
import { morvalenDark, morvalenLight } from './morvalen'
import { plainDark, plainLight } from './plain'
import { plumstoneDark, plumstoneLight } from './plumstone'
import { slatewaterDark, slatewaterLight } from './slatewater'

const defaultThemes = { light: expandTheme(morvalenLight), dark: expandTheme(morvalenDark) }

/** In the order in which they are offered; the defaults come first. */
export const builtInThemes: readonly ExpandedTheme[] = [
  defaultThemes.light,
  defaultThemes.dark,
  ...[slatewaterLight, slatewaterDark, fernmoorLight, fernmoorDark, plumstoneLight, plumstoneDark, plainLight, plainDark].map(expandTheme),
]

/** What is shown where no theme was chosen, or the chosen one is gone. */
export function getDefaultTheme(variant: ThemeVariant): ExpandedTheme {
  return defaultThemes[variant]
}

// Whoever edits one of these files during development sees the change at once.
import.meta.hot?.accept(['./fernmoor', './morvalen', './plain', './plumstone', './slatewater'], (changed) => {
  for (const theme of changed.flatMap((file) => Object.values(file ?? {}))) {
    window.dispatchEvent(new CustomEvent('morvalen:theme-hmr', { detail: theme }))
  }
})
