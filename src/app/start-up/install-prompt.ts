import { useEffect } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { isWebRuntime } from '../../runtime/platform'
import { getLocalStorage } from '../../runtime/storage'
import { useInstalledAppMode } from '../../runtime/window-mode'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'

/** The browser's offer to install the page, which it makes by an event and then leaves to the page. */
type InstallOffer = Event & { prompt(): Promise<unknown>; userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }> }

const toastId = 'pwa-install'
const dismissedKey = 'morvalen.installPrompt.dismissed'
const shownKey = 'morvalen.installPrompt.shown'

/** Once in a browser session, and never again to somebody who said no. */
function mayOffer(): boolean {
  return getLocalStorage().getItem(dismissedKey) !== 'true' && sessionStorage.getItem(shownKey) !== 'true'
}

/** The installed page has the name and position that the user has chosen. */
export function useManifest(): void {
  const name = useUIStore((state) => state.pwaAppName.trim())
  const orientation = useUIStore((state) => state.pwaOrientation)
  useEffect(() => {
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
    let offer: InstallOffer | null = null
    const install = async () => {
      const accepted = offer
      offer = null
      toast.dismiss(toastId)
      await accepted?.prompt()
      if ((await accepted?.userChoice)?.outcome === 'accepted') toast.success(translateNow('pwa.installPrompt.started'))
    }
    const stopOffering = () => {
      getLocalStorage().setItem(dismissedKey, 'true')
      toast.dismiss(toastId)
    }
    const onOffer = (event: Event) => {
      if (!('prompt' in event)) return
      event.preventDefault()
      offer = event as InstallOffer
      if (!mayOffer()) return
      sessionStorage.setItem(shownKey, 'true')
      toast.info(translateNow('pwa.installPrompt.description'), {
        id: toastId,
        duration: Infinity,
        action: { label: translateNow('pwa.installPrompt.action'), onClick: () => void install().catch(() => {}) },
        cancel: { label: translateNow('pwa.installPrompt.dismiss'), onClick: stopOffering },
      })
    }
    const onInstalled = () => {
      offer = null
      toast.dismiss(toastId)
      toast.success(translateNow('pwa.installPrompt.installed'))
    }
    window.addEventListener('beforeinstallprompt', onOffer)
    window.addEventListener('appinstalled', onInstalled)
    return () => {
      toast.dismiss(toastId)
      window.removeEventListener('beforeinstallprompt', onOffer)
      window.removeEventListener('appinstalled', onInstalled)
    }
  }, [isInstalled])
}
