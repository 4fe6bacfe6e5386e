/*
 * Remembers the chosen language in local storage and decides which one a window begins with: the
 * stored one, else the host's. What comes back from storage is checked step by step, and reading
 * it never throws, so a broken entry cannot stop the start.
 */
import { readHostText } from '../runtime/host-globals'
import { getLocalStorage } from '../runtime/storage'
import { normalizeLocale, type Locale } from '../lib/locales'

const storageKey = 'morvalen.i18n.v1'

/** The language chosen in this browser. */
function readStoredLocale(): Locale | null {
  try {
    // A missing entry is read as the text `null`, which parses to null and is turned away by the
    // next check.
    const stored: unknown = JSON.parse(getLocalStorage().getItem(storageKey) ?? 'null')
    if (typeof stored !== 'object' || stored === null || !('locale' in stored)) return null
    return typeof stored.locale === 'string' ? normalizeLocale(stored.locale) : null
  } catch {
    return null
  }
}

export function persistLocale(locale: Locale): void {
  getLocalStorage().setItem(storageKey, JSON.stringify({ locale }))
}

export function initialLocale(): Locale {
  return readStoredLocale() ?? normalizeLocale(readHostText('__MORVALEN_HOST_LANGUAGE__'))
}
