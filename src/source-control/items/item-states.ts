/*
 * Keeps the states of the issues and pull requests now on screen up to date through one shared
 * poll. Views register their items in `wanted`, which counts views per item; `ask` sends those
 * that are due in one request and puts the answers into the store, from which the views read. The
 * first item starts the timer and the event listener, and the last one to go stops both.
 */
import { useEffect, useMemo } from 'react'
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { itemStatesSchema, type ItemState, type ItemStatesRequest, type TrackedItem } from '../../contract/trackers'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { keepIfSame } from '../../sync/same-content'

/** In milliseconds. The server asks the hosts less often. */
const interval = 30_000
/** Views that come together are asked for together. */
const collectingTime = 50
const mostAtOnce = 300

/** Null: nobody knows. */
const useStates = create<Readonly<Record<string, ItemState | null>>>()(() => ({}))

/**
 * An `askedAt` of 0 makes the item due at the next ask.
 */
type Wanted = { item: TrackedItem; views: number; askedAt: number }
const wanted = new Map<string, Wanted>()

/**
 * An array fixes the order of the parts, so equal items give the same key however their own fields
 * are ordered.
 */
const keyOf = ({ provider, instance, accountId, owner, repo, kind, number }: TrackedItem) => {
  return JSON.stringify([provider, instance, accountId, owner, repo, kind, number])
}

async function ask(isFresh = false): Promise<void> {
  if (document.visibilityState === 'hidden') return
  // The limit is 29,950 ms, not 30,000: items first asked for 50 ms after the timer started are
  // only that old at its next tick, and would otherwise wait for the one after.
  const due = [...wanted].filter(([, { askedAt }]) => isFresh || Date.now() - askedAt >= interval - collectingTime).slice(0, mostAtOnce)
  if (due.length === 0) return
  const runtime = captureRuntime()
  // Marked before the request goes out, so that a timed ask during the wait leaves them out. After
  // a failure they wait their interval too.
  for (const [, one] of due) one.askedAt = Date.now()
  const body: ItemStatesRequest = { items: due.map(([, { item }]) => item), isFresh }
  // What is known stays.
  const found = await callServer('/api/source-control/item-states', itemStatesSchema, { method: 'POST', body }).catch(() => null)
  if (!found || !runtime.isCurrent()) return
  // Answers belong to items by position, and one that is absent becomes null. The store merges
  // this record, so other items keep their states.
  useStates.setState((held) => Object.fromEntries(due.map(([key], index) => [key, keepIfSame(held[key], found.states[index] ?? null)])))
}

let collecting: ReturnType<typeof setTimeout> | undefined
let stop = () => {}

/** Answers how to say that the view is gone. */
function want(items: readonly TrackedItem[]): () => void {
  if (wanted.size === 0) {
    const timer = setInterval(() => void ask(), interval)
    const stopListening = subscribeAppEvents(({ type }) => type === 'source-control-activity' && void ask(true))
    stop = () => {
      clearInterval(timer)
      stopListening()
    }
  }
  for (const item of items) {
    const key = keyOf(item)
    const held = wanted.get(key) ?? { item, views: 0, askedAt: 0 }
    held.views += 1
    wanted.set(key, held)
  }
  clearTimeout(collecting)
  // Each new view starts the wait again; items asked for recently are then left out by their age.
  collecting = setTimeout(() => void ask(), collectingTime)
  return () => {
    for (const item of items) {
      const key = keyOf(item)
      const held = wanted.get(key)!
      held.views -= 1
      if (held.views === 0) wanted.delete(key)
    }
    if (wanted.size === 0) stop()
  }
}

/** How these issues and pull requests stand, in their order, for as long as a view shows them. Null: nobody knows. */
export function useItemStates(items: readonly TrackedItem[]): readonly (ItemState | null)[] {
  // Views make the list anew each time.
  const question = JSON.stringify(items)
  useEffect(() => {
    const asked = JSON.parse(question) as TrackedItem[]
    return asked.length > 0 ? want(asked) : undefined
  }, [question])
  const keys = useMemo(() => (JSON.parse(question) as TrackedItem[]).map(keyOf), [question])
  // `map` makes a new array each time; `useShallow` compares the entries, so equal states cause no
  // new render.
  return useStates(useShallow((states) => keys.map((key) => states[key] ?? null)))
}

registerRuntimeReset('caches', () => {
  for (const one of wanted.values()) one.askedAt = 0
  // `true` replaces the whole record; merging an empty one would change nothing.
  useStates.setState({}, true)
})
