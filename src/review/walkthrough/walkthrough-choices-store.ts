import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { WalkthroughSource } from '../../contract/walkthroughs'
import type { Locale } from '../../i18n/locales'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'

type WalkthroughChoices = {
  /** By folder: the change whose tour is shown. */
  sources: Readonly<Record<string, WalkthroughSource>>
  /** Null: the language of the window. */
  language: Locale | null
}

/** A tour takes a while to be written: who comes back after a reload finds the same one. */
export const useWalkthroughChoicesStore = create<WalkthroughChoices>()(
  persist((): WalkthroughChoices => ({ sources: {}, language: null }), {
    name: 'morvalen.walkthroughs', storage: createWindowStorage<WalkthroughChoices>({ sources: joinEntries }),
  }),
)

const everything: WalkthroughSource = { kind: 'working-tree', scope: 'all' }

export function useWalkthroughSource(folder: string): WalkthroughSource {
  return useWalkthroughChoicesStore(({ sources }) => sources[folder] ?? everything)
}

export function showWalkthroughOf(folder: string, source: WalkthroughSource): void {
  useWalkthroughChoicesStore.setState(({ sources }) => ({ sources: { ...sources, [folder]: source } }))
}
