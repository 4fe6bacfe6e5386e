/*
 * Replaces the browser's storage and the Capacitor bridge with versions in memory, and hands each
 * HTTP request to the test's own callback. Both maps are made anew by each installation, so
 * nothing stored carries over from one to the next.
 */
import { vi } from 'vitest'
import { phoneTokenKey } from '../push/push-state'

export type SentByPhone = { url: string; method: string; headers: Record<string, string>; data?: unknown }

/** The part of the phone shell that keeps servers and asks them. The phone gets notices. `vi.unstubAllGlobals` removes it. */
export function installPhone(request: (sent: SentByPhone) => Promise<unknown>): void {
  // The phone's token is there from the start, while the secure storage begins empty.
  const stored = new Map([[phoneTokenKey, 'this-phone']])
  const secrets = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    // Real storage answers null for a missing key, where a map gives undefined.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  vi.stubGlobal('Capacitor', {
    isNativePlatform: () => true,
    Plugins: {
      SecureStorage: {
        get: async ({ key }: { key: string }) => ({ value: secrets.get(key) ?? null }),
        set: async ({ key, value }: { key: string; value: string }) => void secrets.set(key, value),
        remove: async ({ key }: { key: string }) => void secrets.delete(key),
      },
      CapacitorHttp: { request },
    },
  })
}
