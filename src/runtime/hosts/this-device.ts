import { isPhoneShell } from '../platform'

// How a server lists this device among those that may use it.

export const desktopDevice = { clientKind: 'desktop', clientLabel: 'Morvalen Desktop', deviceName: 'Morvalen Desktop' } as const
export const phoneDevice = { clientKind: 'mobile', clientLabel: 'Morvalen Mobile', deviceName: 'Morvalen Mobile' } as const

export const thisDevice = () => (isPhoneShell() ? phoneDevice : desktopDevice)
