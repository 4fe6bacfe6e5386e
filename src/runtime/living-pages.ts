import { randomId } from '../lib/random-id'
import { readText, removeText, storedKeys, writeText } from './browser-storage'

// Which windows are open: each has a key in local storage while its page is there. A page that crashes leaves it behind, but not the lock
// of the same name.

const prefix = 'morvalen.page.'
/** Names this page. */
export const pageKey = prefix + randomId()

const locks = globalThis.navigator?.locks as LockManager | undefined
/** Over plain HTTP there are no locks, and nobody knows of other windows. */
export const areWindowsKnown = locks !== undefined

export const isPageThere = (key: string) => readText(key) !== null

async function forgetCrashed(): Promise<void> {
  const known = storedKeys(prefix)
  const held = (await locks!.query().catch(() => null))?.held
  for (const key of known) if (held?.every(({ name }) => name !== key)) removeText(key)
}

/** To be awaited before `isPageThere` is asked. */
export async function enterPage(): Promise<void> {
  if (!locks) return
  const enter = () => writeText(pageKey, '')
  const stay = () => {
    enter()
    return new Promise(() => {})
  }
  locks.request(pageKey, stay).catch(() => {})
  window.addEventListener('pagehide', () => removeText(pageKey))
  // The browser may show a page again that it had put away.
  window.addEventListener('pageshow', ({ persisted }) => persisted && enter())
  window.addEventListener('focus', forgetCrashed)
  await forgetCrashed()
}
