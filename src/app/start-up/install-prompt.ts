/*
 * Serves the page's web manifest with the user's choices and takes over the browser's install
 * event. One hook rewrites the manifest link whenever name or orientation changes. The other
 * listens only in a web runtime that isn't installed yet, and passes events to a module loaded on
 * demand.
 */
import { useEffect } from 'react'
import { isWebRuntime } from '../../runtime/platform'
import { useInstalledAppMode } from '../../runtime/window-mode'
import { useUIStore } from '../../shell/ui-store'
import { lateModule } from '../../ui/late-module'
import type { InstallOffer } from './install-offer'

const late = lateModule(() => import('./install-offer'), { isOnDemand: true })

/** The installed page has the name and position that the user has chosen. */
export function useManifest(): void {
  const name = useUIStore((state) => state.pwaAppName.trim())
  const orientation = useUIStore((state) => state.pwaOrientation)
  useEffect(() => {
    // An empty name and the orientation 'system' are left out: "Notes" with 'portrait' gives
    // `?name=Notes&orientation=portrait`, neither gives the bare path.
    const wishes = String(new URLSearchParams({ ...(name && { name }), ...(orientation !== 'system' && { orientation }) }))
    const address = `/manifest.webmanifest${wishes && '?'}${wishes}`
    const link = document.querySelector('link[rel="manifest"]')
    if (isWebRuntime() && link?.getAttribute('href') !== address) link?.setAttribute('href', address)
  }, [name, orientation])
}

/** Offers to install the page as an application, where the browser can do that. */
export function usePwaInstallPrompt(): void {
  const isInstalled = useInstalledAppMode()
  useEffect(() => {
    if (!isWebRuntime() || isInstalled) return
    const listening = new AbortController()
    const { signal } = listening
    const onOffer = (event: Event) => {
      if (!('prompt' in event)) return
      // Must run during the dispatch, before the module loads, or the browser goes on with its own
      // prompt.
      event.preventDefault()
      // The module may arrive after cleanup, when nothing would end the offer.
      void late.load().then((module) => signal.aborted || module?.showInstallOffer(event as InstallOffer))
    }
    window.addEventListener('beforeinstallprompt', onOffer, { signal })
    window.addEventListener('appinstalled', () => void late.load().then((module) => module?.noteInstalled()), { signal })
    return () => {
      listening.abort()
      late.get()?.endInstallOffer()
    }
  }, [isInstalled])
}
