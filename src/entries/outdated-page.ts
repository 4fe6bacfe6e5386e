import { reloadOnceForSignature } from '../ui/reload-once'
import { untilNothingIsTyped } from '../ui/typed-text'

/** Files that could not be fetched once. */
const failed = new Set<string>()

const ask = (address: string) => fetch(address, { method: 'HEAD', cache: 'no-store' }).catch(() => null)

/** The sign-in page of a hotel's network answers at every address, too. */
const isThere = async (address: string) => {
  const answer = await ask(address)
  return answer?.status === 200 && /javascript/.test(answer.headers.get('content-type') ?? '')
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
    if (script && (await ask(script.src))?.status === 404) return reload(failure)
    // Firefox never asks again for a file that it once failed to get.
    const file = /https?:\S+\.js/.exec(failure.message)?.[0]
    if (!file) return
    if (failed.has(file) && (await isThere(file)) && !(await canImport(file))) reload(failure)
    failed.add(file)
  })
}
