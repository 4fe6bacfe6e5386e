import type { ServerEvents, StreamPayload } from '../../contract/opencode'
import { unwrapOpenCodePayload } from '../../runtime/opencode/conversion/event-translation'
import { translateAppStreamEvent } from '../../runtime/opencode/conversion/server-event-translation'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import { isAppEvent } from './app-events'

type SpaceEventType = Extract<keyof ServerEvents, `morvalen:space-${string}`>
export type SpaceEvent = { [Type in SpaceEventType]: { type: Type; properties: ServerEvents[Type] } }[SpaceEventType]

type ServerEvent = Parameters<typeof translateAppStreamEvent>[0]

export type ReadPayload =
  /** One of the server's own notices. */
  | { kind: 'notice' }
  | { kind: 'events'; directory: string; events: readonly OpenCodeEvent[] }
  /** About an isolated space and not about one of its folders. */
  | { kind: 'space'; event: SpaceEvent }

/** Sorts what came over the stream. Events of the server itself have types of their own. */
export function readStreamPayload(payload: StreamPayload, frameDirectory?: string): ReadPayload {
  if (isAppEvent(payload.type)) return { kind: 'notice' }
  if (!payload.type.startsWith('morvalen:')) return { kind: 'events', ...unwrapOpenCodePayload(payload, frameDirectory) }
  if (payload.type.startsWith('morvalen:space-')) return { kind: 'space', event: payload as SpaceEvent }
  const event = translateAppStreamEvent(payload as ServerEvent)
  return { kind: 'events', directory: frameDirectory || 'global', events: event ? [event] : [] }
}
