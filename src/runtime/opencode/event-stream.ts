import { eventStreamPath, type StreamPayload } from '../../contract/opencode'
import { runtimeFetch } from '../request'
import { RefusedRequestError } from './errors'

const dataField = 'data: '

/**
 * What happens at the server, as server-sent events. The published client could read them as well, but sends no headers of ours, and
 * asks for more than Safari before 17.4 knows.
 */
export async function* readEventStream(signal: AbortSignal, headers?: HeadersInit): AsyncGenerator<StreamPayload> {
  const response = await runtimeFetch(eventStreamPath, { signal, headers })
  if (!response.ok) throw new RefusedRequestError(`status ${response.status}`, response.status)
  // The network of a hotel answers everything with the page on which one signs in to it.
  if (!response.body || !response.headers.get('content-type')?.includes('event-stream')) throw new TypeError('The answer holds no events')
  const reader = response.body.getReader()
  const decoder = new TextDecoder()
  let unread = ''
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      const events = (unread + decoder.decode(value, { stream: true })).split('\n\n')
      unread = events.pop()!
      for (const event of events) if (event.startsWith(dataField)) yield JSON.parse(event.slice(dataField.length)) as StreamPayload
    }
  } finally {
    await reader.cancel().catch(() => {})
  }
}
