import { vi } from 'vitest'

/** A browser for tests: several windows, each with modules and a state of its own, over one storage. */
export function createTestBrowser() {
  const values = new Map<string, string>()
  const localStorage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
    removeItem: (key: string) => void values.delete(key),
    key: (index: number) => [...values.keys()][index] ?? null,
    get length() {
      return values.size
    },
  }
  return {
    values,
    readRecord: (key: string) => JSON.parse(values.get(key) ?? 'null') as { state: Record<string, unknown>; version: number } | null,
    writeRecord: (key: string, state: unknown, version: number) => values.set(key, JSON.stringify({ state, version })),
    /** Modules imported after this call belong to the new window. */
    async openWindow() {
      vi.resetModules()
      vi.stubGlobal('window', Object.assign(new EventTarget(), { localStorage }))
      vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
      return (await import('./ui-store')).useUIStore
    },
  }
}
