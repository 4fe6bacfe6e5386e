import { create } from 'zustand'
import type { WalkthroughSource } from '../contract/walkthroughs'
import { factsOfChange } from '../lib/change-facts'
import { getRuntimeKey } from '../runtime/endpoint'
import { registerPageHideFlush } from '../runtime/storage'
import { readText, writeText } from '../runtime/browser-storage'
import type { DiffSide } from './diff/diff-lines'
import type { ReviewScope } from './review-scopes'
import type { ReviewTarget } from './use-review-target'

/** `top`: how far it stands below the upper edge of the list, in pixels. */
type PlacedLine = { side: DiffSide; number: number; top: number }

/** Where somebody is in a list of changes. It outlasts the list, which is drawn anew in another width and after another scope. */
export type Reading = {
  /** The file at the top, or the only one that is shown, and what is read in it. Another object goes there anew. */
  place: { path: string; line?: PlacedLine } | null
  /** The last one that was shown because somebody came for it. */
  reached: ReviewTarget | null
  /** Files that somebody has opened or closed. */
  openByPath: ReadonlyMap<string, boolean>
  /** All others, once they were opened or closed together. */
  areOthersOpen: boolean | null
}

/** The name under which a list of changes is kept. `source`: what is compared in it, if anything is. */
export function readingListOf(folder: string, scope: ReviewScope, source?: WalkthroughSource | null): string {
  return `${getRuntimeKey()} ${folder} ${scope} ${source === undefined ? '' : JSON.stringify(source && factsOfChange(source))}`
}

const unread: Reading = { place: null, reached: null, openByPath: new Map(), areOthersOpen: null }

// ---- from one page of the tab to the next

type StoredReading = Pick<Reading, 'place' | 'areOthersOpen'> & { openByPath: [path: string, isOpen: boolean][] }

const storageKey = 'morvalen.reviewReading'
type PlaceFinder = () => Reading['place'] | undefined
const placeFinders = new Map<string, PlaceFinder>()

/** `find` tells where somebody is just now in a list, if that is on screen. Answers how to stop asking. */
export function followPlace(list: string, find: PlaceFinder): () => void {
  placeFinders.set(list, find)
  return () => void placeFinders.delete(list)
}

function readStored(): Map<string, Reading> {
  try {
    const stored = JSON.parse(readText(storageKey, 'sessionStorage') ?? '[]') as [string, StoredReading][]
    return new Map(stored.map(([list, reading]) => [list, { ...unread, ...reading, openByPath: new Map(reading.openByPath) }]))
  } catch {
    return new Map()
  }
}

registerPageHideFlush(() => {
  const readings = useReadingStore.getState()
  const lists = new Set([...readings.keys(), ...placeFinders.keys()])
  const stored = [...lists].map((list): [string, StoredReading] => {
    const { place, areOthersOpen, openByPath } = readings.get(list) ?? unread
    const seen = placeFinders.get(list)?.()
    return [list, { place: seen === undefined ? place : seen, areOthersOpen, openByPath: [...openByPath] }]
  })
  writeText(storageKey, JSON.stringify(stored), 'sessionStorage')
})

const mostLists = 50

/** By list, the one that was read last at the end. */
const useReadingStore = create<ReadonlyMap<string, Reading>>(readStored)

export const getReading = (list: string) => useReadingStore.getState().get(list) ?? unread

export const useReading = (list: string) => useReadingStore((readings) => readings.get(list) ?? unread)

export function changeReading(list: string, change: Partial<Reading>): void {
  useReadingStore.setState((readings) => {
    const others = [...readings].filter(([other]) => other !== list).slice(1 - mostLists)
    return new Map([...others, [list, { ...(readings.get(list) ?? unread), ...change }]])
  }, true)
}

export function setFileOpen(list: string, path: string, isOpen: boolean): void {
  const { openByPath } = getReading(list)
  changeReading(list, { openByPath: new Map(openByPath).set(path, isOpen) })
}

export function goToFile(list: string, path: string): void {
  setFileOpen(list, path, true)
  changeReading(list, { place: { path } })
}
