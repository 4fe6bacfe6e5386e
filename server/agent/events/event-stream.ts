const heartbeatMilliseconds = 10_000
/** A reader that lets this much pile up has lost touch: its stream ends, and it reads everything anew. */
const backlogBytes = 32 * 1024 * 1024

type StreamWriter = {
  send(json: string): void
  /** Ends the stream. */
  close(): void
}

/**
 * Answers with server-sent events. `start` gets the writer and answers what to do when the stream is over; comment
 * lines keep the connection alive in between.
 */
export function eventStream(request: Request, start: (writer: StreamWriter) => () => void): Response {
  const encoder = new TextEncoder()
  let end = () => {}

  const body = new ReadableStream<Uint8Array>(
    {
      start(controller) {
        let open = true
        let stop = () => {}
        const write = (text: string) => {
          if (!open) return
          controller.enqueue(encoder.encode(text))
          if ((controller.desiredSize ?? 0) <= 0) writer.close()
        }
        const heartbeat = setInterval(() => write(': heartbeat\n\n'), heartbeatMilliseconds)
        end = () => {
          if (!open) return
          open = false
          clearInterval(heartbeat)
          stop()
        }
        const writer: StreamWriter = {
          send: (json) => write(`data: ${json}\n\n`),
          close() {
            if (!open) return
            end()
            controller.close()
          },
        }
        stop = start(writer)
        if (!open) stop()
        request.signal.addEventListener('abort', end, { once: true })
      },
      cancel: () => end(),
    },
    new ByteLengthQueuingStrategy({ highWaterMark: backlogBytes }),
  )
  return new Response(body, {
    headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store', 'x-accel-buffering': 'no' },
  })
}
