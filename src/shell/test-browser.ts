import { vi } from 'vitest'

/** A browser for tests: several windows, each with modules and a state of its own, over one storage. */
export function createTestBrowser() {
  const values = new Map<string, string>()
  const localStorage = createStorage(values)
  const windows: EventTarget[] = []
  return {
    values,
    readRecord: (key: string) => JSON.parse(values.get(key) ?? 'null') as { state: Record<string, unknown>; version: number } | null,
    writeRecord: (key: string, state: unknown, version: number) => values.set(key, JSON.stringify({ state, version })),
    /** Every window hears that another one has stored something: what exactly, if that matters. */
    tellStorage: (change: Pick<StorageEvent, 'key' | 'oldValue' | 'newValue'> = { key: null, oldValue: null, newValue: null }) =>
      windows.forEach((window) => window.dispatchEvent(Object.assign(new Event('storage'), change))),
    /** Modules imported after this call belong to the new window. `tab`: what that of an earlier one has kept for itself. */
    openWindow(tab = new Map<string, string>()): void {
      vi.resetModules()
      const window = Object.assign(new EventTarget(), { localStorage, sessionStorage: createStorage(tab) })
      windows.push(window)
      vi.stubGlobal('window', window)
      vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
    },
  }
}

function createStorage(values: Map<string, string>) {
  return {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
    removeItem: (key: string) => void values.delete(key),
    key: (index: number) => [...values.keys()][index] ?? null,
    get length() {
      return values.size
    },
  }
}
