import { isTransientRuntimeKey } from '../runtime/endpoint'
import { getLocalStorage } from '../runtime/storage'
import { readTheme } from './read-theme'
import type { ExpandedTheme } from './theme-definition'

// The chosen themes of a server, kept here so that the next start shows them at once and not only when it has answered.

function storageKey(runtimeKey: string): string {
  return `chosenThemes:${runtimeKey}`
}

export function rememberChosenThemes(runtimeKey: string, themes: readonly ExpandedTheme[]): void {
  if (isTransientRuntimeKey(runtimeKey)) return
  const storage = getLocalStorage()
  if (themes.length === 0) storage.removeItem(storageKey(runtimeKey))
  else storage.setItem(storageKey(runtimeKey), JSON.stringify(themes))
}

export function readChosenThemes(runtimeKey: string): ExpandedTheme[] {
  try {
    const themes: unknown = JSON.parse(getLocalStorage().getItem(storageKey(runtimeKey)) ?? '[]')
    return Array.isArray(themes) ? themes.map(readTheme).filter((theme) => theme !== null) : []
  } catch {
    return []
  }
}
