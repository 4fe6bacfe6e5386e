import type { LocationRef } from '@opencode/client'
import { ascendingId } from '../ids'
import type { EventData, EventType } from '../kernel'

/** An event as it travels: to the log of its session, to every open event stream, or both. */
export type WireEvent = {
  id: string
  created: number
  type: string
  durable?: { aggregateID: string; seq: number; version: number }
  location?: LocationRef
  data: object
}

type Listener = (event: WireEvent, json: string) => void

/** Hands every event to whoever listens. An event is written as JSON once, however many streams are open. */
export class EventHub {
  #listeners = new Set<Listener>()

  publish(event: WireEvent): void {
    if (this.#listeners.size === 0) return
    const json = JSON.stringify(event)
    for (const listener of this.#listeners) listener(event, json)
  }

  send<Type extends EventType>(type: Type, data: EventData<Type>, location?: LocationRef): void {
    this.publish({ id: ascendingId('evt'), created: Date.now(), type, ...(location && { location }), data })
  }

  listen(listener: Listener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
}
