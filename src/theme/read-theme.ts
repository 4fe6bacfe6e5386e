import { themeDefinition } from '../contract/themes'
import { expandTheme } from './expand-theme'
import type { ExpandedTheme } from './theme-definition'

/** A theme from outside in the form the interface needs; null when it is none. */
export function readTheme(value: unknown): ExpandedTheme | null {
  const result = themeDefinition.safeParse(value)
  return result.success ? expandTheme(result.data) : null
}
