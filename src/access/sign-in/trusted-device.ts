const key = 'mv.access.trust-device'

/** Whether this device was to stay signed in last time. */
export const isDeviceTrusted = (): boolean => localStorage.getItem(key) === 'true'

export function rememberTrust(isTrusted: boolean): void {
  localStorage.setItem(key, String(isTrusted))
}
