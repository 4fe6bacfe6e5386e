import { getLocalStorage } from '../storage'

// A device takes its own settings (sizes, notices, window frame) from a server once, at their first synchronisation.
// Afterwards the server's values belong to other devices.

/** Holds the time of that first synchronisation. */
export function deviceSeedStorageKey(runtimeKey: string): string {
  return `morvalen.deviceSeeded.v1:${encodeURIComponent(runtimeKey)}`
}

export function isDeviceSeeded(runtimeKey: string): boolean {
  return getLocalStorage().getItem(deviceSeedStorageKey(runtimeKey)) !== null
}
