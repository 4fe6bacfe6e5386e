import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { SpaceEvent } from './stream-payload'

// Rooms that act on single events without owning a part of the live copy enter themselves here.

export type EventProperties<Type extends OpenCodeEvent['type']> = Extract<OpenCodeEvent, { type: Type }>['properties']

/** `directory` is the folder that the event is about; empty when it is about the whole server. */
type Follower<Type extends OpenCodeEvent['type']> = (properties: EventProperties<Type>, directory: string) => void

const followers = new Map<string, Set<(properties: never, directory: string) => void>>()

/** Runs `follower` for every event of this type, after the stores hold what the event says. */
export function followEvent<Type extends OpenCodeEvent['type']>(type: Type, follower: Follower<Type>): () => void {
  const ofType = followers.get(type) ?? new Set()
  followers.set(type, ofType)
  ofType.add(follower)
  return () => void ofType.delete(follower)
}

export function tellFollowers({ type, properties }: OpenCodeEvent, directory: string): void {
  for (const follower of followers.get(type) ?? []) {
    try {
      follower(properties as never, directory)
    } catch (error) {
      console.error(`A follower of ${type} failed:`, error)
    }
  }
}

// ---- the stream itself

export type StreamChange =
  /** `eventsMissed`: whatever was read before may be outdated. */
  { type: 'connected'; runtimeKey: string; eventsMissed: boolean } | { type: 'disconnected'; runtimeKey: string; reason: string }

/**
 * Before the stream stands, events are lost on what is read, and all of it has to be read again. It takes a moment, on a slow
 * line some more; longer than this nobody waits for it.
 */
export const longestWaitForStream = 3_000

const streamFollowers = new Set<(change: StreamChange) => void>()

export function followStream(follower: (change: StreamChange) => void): () => void {
  streamFollowers.add(follower)
  return () => void streamFollowers.delete(follower)
}

export function tellStreamFollowers(change: StreamChange): void {
  for (const follower of [...streamFollowers]) follower(change)
}

// ---- isolated spaces

const spaceFollowers = new Set<(event: SpaceEvent) => void>()

/** Told of what happens to the spaces themselves; their folders' events come like all others. */
export function followSpaces(follower: (event: SpaceEvent) => void): () => void {
  spaceFollowers.add(follower)
  return () => void spaceFollowers.delete(follower)
}

export function tellSpaceFollowers(event: SpaceEvent): void {
  for (const follower of [...spaceFollowers]) follower(event)
}
