import { readJson, readText, removeText, storedKeys, writeText } from './browser-storage'
import { isPageThere, pageKey } from './living-pages'

// Where two windows begin a new session in one folder, what one of them has written, commented and attached is kept for its tab alone.
// When that window closes it leaves this to the next new one, which goes on as the closed one would after a reload.

/** Names the tab: the files of its drafts are kept under this name. */
export const tabKey = 'morvalen.tab'
const leftKey = 'morvalen.leftTab.'
const written = /^morvalen\.tabDraft\.|\.tab\./
const besideIt = /^morvalen\.tab$|\.made$/

/** The page that the tab shows. A duplicated tab begins with that of the other one. */
const tabPage = 'morvalen.tabPage'

const readTab = () => readText(tabKey, 'sessionStorage')
const takeBack = () => removeText(leftKey + readTab())

const ownKeys = () => storedKeys('', 'sessionStorage').filter((key) => written.test(key) || besideIt.test(key))

function leaveTab(): void {
  const keys = ownKeys()
  if (!keys.some((key) => written.test(key))) return
  const kept = keys.map((key) => [key, readText(key, 'sessionStorage')])
  writeText(leftKey + readTab(), JSON.stringify(kept))
}

/** Before anything reads what is kept for the tab. */
export function takeUpLeftTab(): void {
  if (isPageThere(readText(tabPage, 'sessionStorage') ?? '')) for (const key of ownKeys()) removeText(key, 'sessionStorage')
  writeText(tabPage, pageKey, 'sessionStorage')
  const left = readTab() ? undefined : storedKeys(leftKey)[0]
  if (left) for (const [key, text] of readJson(left) as [string, string][]) writeText(key, text, 'sessionStorage')
  takeBack()
  window.addEventListener('pagehide', leaveTab)
  // The browser may show a page again that it had put away.
  window.addEventListener('pageshow', takeBack)
}
