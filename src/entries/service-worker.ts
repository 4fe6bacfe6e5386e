import { untilNothingIsTyped } from '../ui/typed-text'

/** Without one the page works all the same: it only hears nothing while it is closed. */
function canRegisterServiceWorker(): boolean {
  return 'serviceWorker' in navigator && isSecureContext && /^https?:$/.test(location.protocol) && !isPrerendered()
}

function isPrerendered(): boolean {
  const { prerendering, visibilityState } = document as { prerendering?: boolean; visibilityState: string }
  return prerendering === true || visibilityState === 'prerender'
}

/** What the rest of the start is given. */
const startTime = 1000

let isRegistered = false

/** Registers it once the page has loaded, so that it takes nothing from the first picture. */
export function scheduleServiceWorkerRegistration(): void {
  if (document.readyState === 'complete') setTimeout(register, startTime)
  else window.addEventListener('load', register, { once: true })
  if (isPrerendered()) document.addEventListener('visibilitychange', register, { once: true })
}

async function register(): Promise<void> {
  if (isRegistered || !canRegisterServiceWorker()) return
  isRegistered = true
  try {
    const { Workbox } = await import('workbox-window')
    const worker = new Workbox('/sw.js', { scope: '/', type: 'classic' })
    // A newer worker belongs to a newer page.
    worker.addEventListener('activated', ({ isUpdate, isExternal }) => {
      if (isUpdate || isExternal) void untilNothingIsTyped().then(() => window.location.reload())
    })
    await worker.register()
  } catch (error) {
    console.warn('[PWA] service worker registration skipped:', error)
  }
}
