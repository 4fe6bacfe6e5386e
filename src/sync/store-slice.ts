import { useCallback, useLayoutEffect, useState, useSyncExternalStore } from 'react'
import { normalizePath } from '../lib/paths'
import type { ChildStore, ChildStoreState } from './directories/child-store'
import type { ChildStoreRegistry } from './directories/child-store-registry'
import { useSyncContext } from './sync-context'

// What the hooks of sync-hooks.ts are made of.

export type Equals<Value> = (one: Value, other: Value) => boolean
type Wake = () => void
/** Calls `wake` when what it watches may have changed. Answers how to stop. */
export type Watch = (store: ChildStore, wake: Wake) => () => void

/** Keeps an answer while nothing changed of which it was made, and while the next one equals it. */
class Remembered<Value> {
  #inputs: readonly unknown[] | null = null
  value: Value | undefined

  read(inputs: readonly unknown[], make: (held: Value | undefined) => Value, equals: Equals<Value> = Object.is): Value {
    const held = this.#inputs
    if (held && held.length === inputs.length && held.every((input, index) => Object.is(input, inputs[index]))) return this.value as Value
    const next = make(this.value)
    if (!held || !equals(this.value as Value, next)) this.value = next
    this.#inputs = inputs
    return this.value as Value
  }
}

export function useRemembered<Value>(): Remembered<Value> {
  return useState(() => new Remembered<Value>())[0]
}

/** The folder, or the one on screen when none is given. */
export function useFolder(directory: string | null | undefined): string {
  const { currentDirectory } = useSyncContext()
  const current = useSyncExternalStore(currentDirectory.subscribe, currentDirectory.get)
  return normalizePath(directory) || current
}

export type StoreDemand = NonNullable<Parameters<ChildStoreRegistry['ensureChild']>[1]>

/** A view that only shows what is known: that it is drawn is no reason to read the folder. */
const noDemand: StoreDemand = { bootstrap: false }

/**
 * The store of a folder, kept while the view is mounted. Undefined without a folder and until the view stands: making a
 * store tells other views, which must not happen while this one is drawn.
 */
export function useFolderStore(folder: string, demand: StoreDemand = noDemand): ChildStore | undefined {
  const { childStores, runtimeKey } = useSyncContext()
  const { bootstrap, priority, reason } = demand
  useLayoutEffect(() => {
    if (!folder) return undefined
    childStores.ensureChild(folder, { bootstrap, priority, reason })
    childStores.pin(folder)
    return () => childStores.unpin(folder)
    // A change of the server empties the registry: its stores are then made anew.
  }, [childStores, runtimeKey, folder, bootstrap, priority, reason])
  const subscribe = useCallback((wake: Wake) => childStores.subscribeRegistry(wake), [childStores])
  return useSyncExternalStore(subscribe, () => (folder ? childStores.getChild(folder) : undefined))
}

export const watchEverything: Watch = (store, wake) => store.subscribe(wake)

export function watchField(field: keyof ChildStoreState): Watch {
  return (store, wake) =>
    store.subscribe((state, previous) => {
      if (state[field] !== previous[field]) wake()
    })
}

/** `read` answers the same object while nothing changed. `watch` must stay the same function, too. */
export function useStoreValue<Value>(
  store: ChildStore | undefined,
  read: (state: ChildStoreState | undefined) => Value,
  watch: Watch,
): Value {
  const subscribe = useCallback((wake: Wake) => (store ? watch(store, wake) : () => {}), [store, watch])
  return useSyncExternalStore(subscribe, () => read(store?.getState()))
}
