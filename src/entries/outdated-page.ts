import { askForFile, findEntryScript } from '../ui/page-files'
import { reloadOnceForSignature } from '../ui/reload-once'

/** Files that could not be fetched once. */
const failed = new Set<string>()

/**
 * After an update the server no longer has the files that an open page fetches late: that page is loaded anew.
 * One whose server is only away stays, because a reload would leave nothing but the browser's error page.
 */
export function reloadWhenOutdated(): void {
  window.addEventListener('vite:preloadError', async ({ payload: failure }) => {
    const script = findEntryScript()
    if (script && (await askForFile(script)) === 404) return reloadOnceForSignature(failure)
    // Browsers never ask again for a file that they once failed to get.
    const file = /https?:\S+\.js/.exec(failure.message)?.[0]
    if (!file) return
    if (failed.has(file) && (await askForFile(file)) === 200) reloadOnceForSignature(failure)
    failed.add(file)
  })
}
