import { isPhoneShell } from '../platform'

// How a server lists this device among those that may use it.

export const desktopDevice = { clientKind: 'desktop', clientLabel: 'Morvalen Desktop', deviceName: 'Morvalen Desktop' } as const

/** By its model, where the system tells it: somebody may have two phones, and remove the one that is lost. */
export function phoneDevice() {
  const { userAgent = '' } = globalThis.navigator ?? {}
  const [, model] = /Android [^;)]*; ([^;)]+?)(?: Build\/[^;)]*)?[;)]/.exec(userAgent) ?? /(iPhone|iPad)/.exec(userAgent) ?? []
  // Browsers that keep the model to themselves say "K".
  const name = model && model !== 'K' ? model : 'Morvalen Mobile'
  return { clientKind: 'mobile', clientLabel: name, deviceName: name } as const
}

export const thisDevice = () => (isPhoneShell() ? phoneDevice() : desktopDevice)
