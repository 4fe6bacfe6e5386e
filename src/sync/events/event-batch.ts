/*
 * Gathers the effects of many events in one draft per store. `apply` lets the reducer work on a
 * draft, `patch` lays plain values over it, and `stateOf` prefers the draft to the store. The
 * stores stay as they were until `publish` puts each changed draft in place of its store's state.
 */
import { bumpSyncCounter } from '../../lib/sync-counters'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import { applyDirectoryEvent, fieldsOfEvent, type MaterializationRequest } from './event-reducer'

type Field = keyof ChildStoreState
type Draft = { state: ChildStoreState; copied: Set<Field>; changed: boolean }

/** Collects what events change, so that a store is written once however many there are, and a field is copied once. */
export class EventBatch {
  readonly #drafts = new Map<ChildStore, Draft>()

  /** The state with all that the batch has brought so far. */
  stateOf(store: ChildStore): ChildStoreState {
    return this.#drafts.get(store)?.state ?? store.getState()
  }

  apply(store: ChildStore, event: OpenCodeEvent): { changed: boolean; materialization?: MaterializationRequest } {
    const draft = this.#draftOf(store)
    const copies = fieldsOfEvent(event.type).filter((field) => !draft.copied.has(field))
    const originals = copies.map((field) => draft.state[field])
    // Until they are copied, these objects are the store's own, and the reducer must not write
    // into those.
    for (const field of copies) copyField(draft.state, field)
    const result = applyDirectoryEvent(draft.state, event)
    const { changed, ...rest } = typeof result === 'boolean' ? { changed: result } : result
    // After a change, the next event for the same field finds it in `copied` and reuses the copy.
    // Without one the original objects go back in, so the field keeps its identity.
    if (changed) {
      draft.changed = true
      for (const field of copies) draft.copied.add(field)
    } else copies.forEach((field, index) => Object.assign(draft.state, { [field]: originals[index] }))
    return { changed, ...rest }
  }

  /** For a change that is no event. */
  patch(store: ChildStore, change: Partial<ChildStoreState>): void {
    const draft = this.#draftOf(store)
    Object.assign(draft.state, change)
    draft.changed = true
  }

  #draftOf(store: ChildStore): Draft {
    const held = this.#drafts.get(store)
    if (held) return held
    // The store is read once, here: what is written to it directly between this and `publish` is
    // not in the draft.
    const draft: Draft = { state: { ...store.getState() }, copied: new Set(), changed: false }
    this.#drafts.set(store, draft)
    return draft
  }

  /** Writes the stores that changed. */
  publish(): void {
    const drafts = [...this.#drafts]
    this.#drafts.clear()
    for (const [store, { state, changed }] of drafts) {
      if (!changed) continue
      bumpSyncCounter('directoryStorePublications')
      store.setState(state, true)
    }
  }
}

function copyField(state: ChildStoreState, field: Field): void {
  const value = state[field]
  // One level deep: the entries inside stay shared with the store.
  Object.assign(state, { [field]: Array.isArray(value) ? [...value] : { ...(value as object) } })
}
