import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { WalkthroughSource } from '../../contract/walkthroughs'
import { factsOfChange } from '../../lib/change-facts'
import type { Locale } from '../../lib/locales'
import { getRuntimeKey } from '../../runtime/endpoint'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'

/** Who writes a tour, as "provider/model", and in which language. What is missing is the model of the settings, and the window's language. */
type TourChoice = { model?: string; language?: Locale }

type WalkthroughChoices = {
  /** By server and folder: the change whose tour is shown. */
  sources: Readonly<Record<string, WalkthroughSource>>
  /** By `tourKeyOf`. */
  tours: Readonly<Record<string, TourChoice>>
}

/** A tour takes a while to be written: who comes back after a reload finds the same one. */
export const useWalkthroughChoicesStore = create<WalkthroughChoices>()(
  persist((): WalkthroughChoices => ({ sources: {}, tours: {} }), {
    name: 'morvalen.walkthroughs',
    storage: createWindowStorage<WalkthroughChoices>({ sources: joinEntries, tours: joinEntries }),
  }),
)

const keyOf = (folder: string) => `${getRuntimeKey()} ${folder}`

const everything: WalkthroughSource = { kind: 'working-tree', scope: 'all' }

export function useWalkthroughSource(folder: string): WalkthroughSource {
  return useWalkthroughChoicesStore(({ sources }) => sources[keyOf(folder)] ?? everything)
}

export function showWalkthroughOf(folder: string, source: WalkthroughSource): void {
  useWalkthroughChoicesStore.setState(({ sources }) => ({ sources: { ...sources, [keyOf(folder)]: source } }))
}

export function tourKeyOf(folder: string, source: WalkthroughSource): string {
  return JSON.stringify([getRuntimeKey(), folder, ...factsOfChange(source)])
}

const noChoice: TourChoice = {}

export function readTourChoice(folder: string, source: WalkthroughSource): TourChoice {
  return useWalkthroughChoicesStore.getState().tours[tourKeyOf(folder, source)] ?? noChoice
}

export function useTourChoice(folder: string, source: WalkthroughSource): TourChoice {
  return useWalkthroughChoicesStore(({ tours }) => tours[tourKeyOf(folder, source)] ?? noChoice)
}

export function chooseForTour(folder: string, source: WalkthroughSource, change: TourChoice): void {
  const key = tourKeyOf(folder, source)
  useWalkthroughChoicesStore.setState(({ tours }) => ({ tours: { ...tours, [key]: { ...tours[key], ...change } } }))
}
