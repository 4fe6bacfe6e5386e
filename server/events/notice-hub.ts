/*
 * Passes each published event to the open streams as a server-sent event, encoded once for all of
 * them. Opening a stream puts its controller into a shared set; a cancel or a full backlog takes
 * it out. One heartbeat timer serves the whole set and runs only while the set has members.
 */
import { randomUUID } from 'node:crypto'
import type { NoticeHub } from '../services'

const heartbeatInterval = 15_000

/** What a window may leave unread. It is sent away then, comes back, and reads everything anew. */
const longestBacklog = 1024 * 1024

type Reader = ReadableStreamDefaultController<Uint8Array>

export type NoticeStreams = NoticeHub & {
  /** The events from now on, as a body of the type text/event-stream. */
  open(): ReadableStream<Uint8Array>
}

export function createNoticeHub(): NoticeStreams {
  const readers = new Set<Reader>()
  let heartbeat: NodeJS.Timeout | undefined

  function add(reader: Reader): void {
    readers.add(reader)
    heartbeat ??= setInterval(() => send(readers, 'morvalen:heartbeat', {}), heartbeatInterval)
  }

  function remove(reader: Reader): void {
    readers.delete(reader)
    if (readers.size > 0) return
    clearInterval(heartbeat)
    heartbeat = undefined
  }

  function send(to: Iterable<Reader>, type: string, properties: Record<string, unknown>): void {
    const line = new TextEncoder().encode(`data: ${JSON.stringify({ type, properties })}\n\n`)
    for (const reader of to) {
      // Room is checked before the line is queued, so the last one may go over the limit. A stream
      // without room is closed, and what it has queued can still be read.
      if ((reader.desiredSize ?? 0) > 0) {
        reader.enqueue(line)
        continue
      }
      remove(reader)
      reader.close()
    }
  }

  return {
    publish: (type, properties) => send(readers, type, properties),
    open() {
      let reader: Reader
      return new ReadableStream<Uint8Array>(
        {
          start(controller) {
            reader = controller
            // Joining and the ready event are one synchronous step, so no published event can come
            // before the connection id.
            add(reader)
            send([reader], 'morvalen:event-stream-ready', { connectionId: randomUUID() })
          },
          cancel: () => remove(reader),
        },
        new ByteLengthQueuingStrategy({ highWaterMark: longestBacklog }),
      )
    },
  }
}
