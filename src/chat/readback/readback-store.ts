import { create } from 'zustand'
import type { Readings } from '../../shell/readback'

/** "unconfigured": no model is chosen for it. "unavailable": the server can't use that model. */
export type ReadbackResult = Readings | { kind: 'unavailable' | 'failed' | 'unconfigured' }

export type PendingReadback = {
  /** The composer that asked: only it shows the answer. */
  owner: string
  originalText: string
  status: 'loading' | 'ready'
  result: ReadbackResult
}

type ReadbackState = {
  pending: PendingReadback | null
  start(owner: string, text: string): void
  finish(result: ReadbackResult): void
  clear(): void
}

export const useReadbackStore = create<ReadbackState>()((set) => ({
  pending: null,
  start: (owner, originalText) => set({ pending: { owner, originalText, status: 'loading', result: { kind: 'none' } } }),
  finish: (result) => set(({ pending }) => ({ pending: pending && { ...pending, status: 'ready', result } })),
  clear: () => set({ pending: null }),
}))
