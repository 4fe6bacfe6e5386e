import { reloadOnceForSignature } from '../ui/reload-once'
import { untilNothingIsTyped } from '../ui/typed-text'

/** Files that could not be fetched once. */
const failed = new Set<string>()

const isThere = async (address: string, status: (code: number) => boolean) => {
  const answer = await fetch(address, { method: 'HEAD', cache: 'no-store' }).catch(() => null)
  return answer !== null && status(answer.status)
}

const canImport = (address: string) =>
  import(/* @vite-ignore */ address).then(
    () => true,
    () => false,
  )

async function reload(failure: Error): Promise<void> {
  await untilNothingIsTyped()
  reloadOnceForSignature(failure)
}

/**
 * After an update the server no longer has the files that an open page fetches late: that page is loaded anew.
 * One whose server is only away stays, because a reload would leave nothing but the browser's error page.
 */
export function reloadWhenOutdated(): void {
  window.addEventListener('vite:preloadError', async ({ payload: failure }) => {
    const script = document.querySelector<HTMLScriptElement>('script[type="module"][src]')
    if (script && (await isThere(script.src, (status) => status === 404))) return reload(failure)
    // Firefox never asks again for a file that it once failed to get.
    const file = /https?:\S+\.js/.exec(failure.message)?.[0]
    if (!file) return
    if (failed.has(file) && (await isThere(file, (status) => status === 200)) && !(await canImport(file))) reload(failure)
    failed.add(file)
  })
}
