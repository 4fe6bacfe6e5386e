import { reloadOnceForSignature } from '../ui/reload-once'

/**
 * After an update the server no longer has the files that an open page fetches late: that page is loaded anew.
 * One whose server is only away stays, because a reload would leave nothing but the browser's error page.
 */
export function reloadWhenOutdated(): void {
  window.addEventListener('vite:preloadError', async ({ payload: failure }) => {
    const script = document.querySelector<HTMLScriptElement>('script[type="module"][src]')
    const answer = script && (await fetch(script.src, { method: 'HEAD', cache: 'no-store' }).catch(() => null))
    if (answer?.status === 404) reloadOnceForSignature(failure)
  })
}
