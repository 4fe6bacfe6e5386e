import { translateNow } from '../../i18n/translate-now'
import { getLocalStorage } from '../../runtime/storage'
import { toast } from '../../ui/toast'

/** The browser's offer to install the page, which it makes by an event and then leaves to the page. */
export type InstallOffer = Event & { prompt(): Promise<unknown>; userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }> }

const toastId = 'pwa-install'
const dismissedKey = 'morvalen.installPrompt.dismissed'
const shownKey = 'morvalen.installPrompt.shown'

/** Once in a browser session, and never again to somebody who said no. */
export function showInstallOffer(offer: InstallOffer): void {
  if (getLocalStorage().getItem(dismissedKey) === 'true' || sessionStorage.getItem(shownKey) === 'true') return
  sessionStorage.setItem(shownKey, 'true')
  const install = async () => {
    endInstallOffer()
    await offer.prompt()
    if ((await offer.userChoice).outcome === 'accepted') toast.success(translateNow('pwa.installPrompt.started'))
  }
  const stopOffering = () => {
    getLocalStorage().setItem(dismissedKey, 'true')
    endInstallOffer()
  }
  toast.info(translateNow('pwa.installPrompt.description'), {
    id: toastId,
    duration: Infinity,
    action: { label: translateNow('pwa.installPrompt.action'), onClick: () => void install().catch(() => {}) },
    cancel: { label: translateNow('pwa.installPrompt.dismiss'), onClick: stopOffering },
  })
}

export const endInstallOffer = () => toast.dismiss(toastId)

export function noteInstalled(): void {
  endInstallOffer()
  toast.success(translateNow('pwa.installPrompt.installed'))
}
