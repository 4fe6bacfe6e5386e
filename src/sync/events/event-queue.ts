import { bumpSyncCounter } from '../../lib/sync-counters'
import type { OpenCodeEvent } from '../../runtime/opencode/events'

/** A delivery is cut here, so that even after a long pause no single one holds up the page. */
const largestBatch = 1_000

/**
 * The events of one folder that wait for delivery. Those that only continue or replace one that still waits are merged
 * into it: an answer that streams is hundreds of small events a second.
 */
export class EventQueue {
  #events: OpenCodeEvent[] = []
  /** By key, the place of the event that later ones may be merged into. */
  readonly #places = new Map<string, number>()

  add(event: OpenCodeEvent): void {
    this.#closePlaces(event)
    const key = coalescingKey(event)
    const place = key === null ? undefined : this.#places.get(key)
    if (place !== undefined) {
      this.#events[place] = mergeEvents(this.#events[place]!, event)
      bumpSyncCounter('pipelineCoalescedEvents')
      return
    }
    if (key !== null) this.#places.set(key, this.#events.length)
    this.#events.push(event)
  }

  /** The oldest events that wait. */
  take(): OpenCodeEvent[] {
    const batch = this.#events
    this.#events = batch.length > largestBatch ? batch.splice(largestBatch) : []
    this.#places.clear()
    return batch
  }

  get isEmpty(): boolean {
    return this.#events.length === 0
  }

  /** Nothing may be merged past an event that replaces what it is about as a whole, or that ends or begins it. */
  #closePlaces(event: OpenCodeEvent): void {
    if (this.#places.size === 0) return
    switch (event.type) {
      case 'message.part.updated':
        this.#places.delete(event.properties.part.id)
        return
      case 'message.parts.replaced':
        this.#closeParts(event.properties.messageID)
        return
      case 'message.updated':
        this.#places.delete(`message:${event.properties.info.id}`)
        return
      case 'message.removed':
        this.#closeParts(event.properties.messageID)
        this.#places.delete(`message:${event.properties.messageID}`)
        return
      case 'session.created':
        this.#closeSession(event.properties.info.id)
        return
      case 'session.idle':
      case 'session.error':
      case 'session.deleted':
        this.#closeSession(event.properties.sessionID)
        return
      case 'session.revert.committed':
        this.#places.delete(`session:${event.properties.sessionID}`)
    }
  }

  #closeSession(sessionID: string): void {
    this.#places.delete(`status:${sessionID}`)
    this.#places.delete(`session:${sessionID}`)
  }

  #closeParts(messageID: string): void {
    for (const [key, place] of this.#places) {
      const event = this.#events[place]
      if (event?.type === 'message.part.delta' && event.properties.messageID === messageID) this.#places.delete(key)
    }
  }
}

/** Null for an event that always stands for itself. */
function coalescingKey(event: OpenCodeEvent): string | null {
  switch (event.type) {
    case 'message.part.delta':
      // A part has one text that grows, and its id is unique.
      return event.properties.partID
    case 'message.patched':
      return `message:${event.properties.messageID}`
    case 'session.status':
      return `status:${event.properties.sessionID}`
    case 'session.patched':
      return `session:${event.properties.sessionID}`
    case 'vcs.branch.updated':
      return 'vcs'
    default:
      return null
  }
}

function mergeEvents(older: OpenCodeEvent, newer: OpenCodeEvent): OpenCodeEvent {
  if (older.type === 'message.part.delta' && newer.type === 'message.part.delta') {
    return { ...newer, properties: { ...newer.properties, delta: older.properties.delta + newer.properties.delta } }
  }
  if (older.type === 'session.patched' && newer.type === 'session.patched') {
    return { ...newer, properties: { ...newer.properties, patch: mergePatches(older.properties.patch, newer.properties.patch) } }
  }
  if (older.type === 'message.patched' && newer.type === 'message.patched') {
    const { snapshot: before } = older.properties.patch
    const patch = mergePatches(older.properties.patch, newer.properties.patch)
    if (before) patch.snapshot = { ...before, ...patch.snapshot }
    return { ...newer, properties: { ...newer.properties, patch } }
  }
  return newer
}

function mergePatches<Patch extends { time?: object }>(older: Patch, newer: Patch): Patch {
  const patch = { ...older, ...newer }
  return older.time && newer.time ? { ...patch, time: { ...older.time, ...newer.time } } : patch
}
