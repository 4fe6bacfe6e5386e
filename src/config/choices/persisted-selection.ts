import type { PersistOptions } from 'zustand/middleware'
import { isRecord } from '../../lib/is-record'
import { createWindowStorage } from '../../shell/window-storage'

/**
 * Keeps over a reload which entry is selected, and nothing else: configuration may hold keys and tokens, and those must
 * not lie in the browser.
 */
export function persistSelection<State extends object, Field extends keyof State & string>(
  name: string,
  field: Field,
): PersistOptions<State, Pick<State, Field>> {
  const storage = createWindowStorage<Pick<State, Field>>()
  const pick = (state: State) => ({ [field]: state[field] }) as Pick<State, Field>
  return {
    name,
    storage,
    partialize: pick,
    merge(stored, initial) {
      const selected = isRecord(stored) ? stored[field] : undefined
      return typeof selected === 'string' ? { ...initial, [field]: selected } : initial
    },
    onRehydrateStorage: () => (state) => state && storage.markSaved(pick(state)),
  }
}
