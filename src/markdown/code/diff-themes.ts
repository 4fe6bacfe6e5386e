import { registerCustomTheme as registerWithDiffViews } from '@pierre/diffs'
import type { ThemeRegistration } from 'shiki/core'

const names = new Set<string>()

/** Makes a theme known to all diff views. `load` runs when it is first needed and answers a theme of the same name. */
export function registerCustomTheme(name: string, load: () => Promise<ThemeRegistration>): void {
  if (names.has(name)) {
    console.error('SharedHighlight.registerCustomTheme: theme name already registered', name)
    return
  }
  registerWithDiffViews(name, load)
  names.add(name)
}
