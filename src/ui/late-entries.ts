import { useEffect, useSyncExternalStore } from 'react'
import { lateModule, type LateModule } from './late-module'

// A place that several rooms fill without knowing of each other: rows, buttons, sections. Each enters in its `register.ts` where its
// part comes from, and the place fetches them when it is first drawn.

export type LateEntry<Part> = { id: string; part: Part }

export type LateEntries<Part> = {
  /** Answers how to take it out again, for extensions that can be removed. */
  enter(id: string, load: () => Promise<Part>): () => void
  /** Never fails: what can't be fetched is left out until the server is back. */
  load(): Promise<unknown>
  /** In the order in which they were entered. The first ones come all at once, so that none pushes the others about. */
  useEntries(): readonly LateEntry<Part>[]
}

/** `isInFirstPicture`: being drawn is no reason to hurry, or the files would hold up the start. They come first after that. */
export function lateEntries<Part>({ isInFirstPicture = false } = {}): LateEntries<Part> {
  let entered: readonly { id: string; late: LateModule<Part> }[] = []
  let shown: readonly LateEntry<Part>[] = []
  let haveBegun = false
  let haveFirstCome = false
  const listeners = new Set<() => void>()

  const first = lateModule(
    async () => {
      haveBegun = true
      await Promise.all(entered.map(({ late }) => late.load()))
      haveFirstCome = true
      show()
      return true
    },
    isInFirstPicture ? { isUrgent: true } : { isOnDemand: true },
  )

  function show() {
    if (!haveFirstCome) return
    shown = entered.flatMap(({ id, late }) => {
      const part = late.get()
      return part ? [shown.find((entry) => entry.id === id && entry.part === part) ?? { id, part }] : []
    })
    listeners.forEach((listener) => listener())
  }

  function subscribe(listener: () => void) {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  return {
    enter(id, load) {
      const entry = { id, late: lateModule(load, { isOnDemand: true }) }
      entered = [...entered.filter((other) => other.id !== id), entry]
      entry.late.subscribe(show)
      if (haveBegun) void entry.late.load()
      return () => {
        entered = entered.filter((other) => other !== entry)
        show()
      }
    },
    load: first.load,
    useEntries() {
      useEffect(() => {
        if (!isInFirstPicture) void first.load()
      }, [])
      return useSyncExternalStore(subscribe, () => shown)
    },
  }
}
