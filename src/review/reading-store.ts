import { create } from 'zustand'
import type { ReviewTarget } from './use-review-target'

/** Where somebody is in a list of changes. It outlasts the list, which is drawn anew in another width and after another scope. */
export type Reading = {
  /** The file at the top, or the only one that is shown. Another object goes there anew. */
  place: { path: string } | null
  /** The last one that was shown because somebody came for it. */
  reached: ReviewTarget | null
  /** Files that somebody has opened or closed. */
  openByPath: ReadonlyMap<string, boolean>
  /** All others, once they were opened or closed together. */
  areOthersOpen: boolean | null
}

const unread: Reading = { place: null, reached: null, openByPath: new Map(), areOthersOpen: null }

/** By list. */
const useReadingStore = create<ReadonlyMap<string, Reading>>(() => new Map())

export const useReading = (list: string) => useReadingStore((readings) => readings.get(list) ?? unread)

export function changeReading(list: string, change: Partial<Reading>): void {
  useReadingStore.setState((readings) => new Map(readings).set(list, { ...(readings.get(list) ?? unread), ...change }), true)
}

export function setFileOpen(list: string, path: string, isOpen: boolean): void {
  const { openByPath } = useReadingStore.getState().get(list) ?? unread
  changeReading(list, { openByPath: new Map(openByPath).set(path, isOpen) })
}

export function goToFile(list: string, path: string): void {
  setFileOpen(list, path, true)
  changeReading(list, { place: { path } })
}
