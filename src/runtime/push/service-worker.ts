const longestWait = 2000

/** The page's service worker, once it is at work; null where there is none. */
export async function getServiceWorkerRegistration(): Promise<ServiceWorkerRegistration | null> {
  const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
  const registration = await workers?.getRegistration().catch(() => undefined)
  if (!workers || !registration) return null
  if (registration.active) return registration
  const timeout = new Promise<ServiceWorkerRegistration>((resolve) => setTimeout(resolve, longestWait, registration))
  return Promise.race([workers.ready, timeout]).catch(() => registration)
}
