import { vi } from 'vitest'
import { setRuntimeEndpoint } from '../endpoint'
import { createOpencodeClient } from './client'

export type SentRequest = {
  /** Method and path, such as "GET /api/config". */
  call: string
  query: Record<string, string>
  headers: Headers
  body: unknown
  signal: AbortSignal
}

type Answer = object | null | ((request: SentRequest) => unknown)

/**
 * Stands in for the network. `answers` names what each call is answered with: a Response, or a value that goes out as
 * JSON; null is an empty success, a missing entry the 404 of a server that does not know the call.
 */
export function createFakeServer(answers: Record<string, Answer> = {}) {
  const sent: SentRequest[] = []
  vi.stubGlobal('fetch', async (input: string | URL | Request, init?: RequestInit) => {
    const { method, headers, url } = new Request(input, init)
    const { pathname, searchParams } = new URL(url)
    const text = init?.body instanceof Blob ? await init.body.text() : init?.body
    const seen: SentRequest = {
      call: `${method} ${pathname}`,
      query: Object.fromEntries(searchParams),
      headers,
      body: typeof text === 'string' ? JSON.parse(text) : undefined,
      signal: init?.signal ?? new AbortController().signal,
    }
    // The window's own token requests are no business of these tests.
    if (!pathname.includes('/auth/')) sent.push(seen)
    const answer = answers[seen.call]
    const body = typeof answer === 'function' ? await answer(seen) : answer
    if (body instanceof Response) return body
    if (body === undefined) return Response.json({}, { status: 404 })
    return body === null ? new Response(null, { status: 204 }) : Response.json(body)
  })
  setRuntimeEndpoint({ apiBaseUrl: 'https://server.test', runtimeKey: 'first' })
  const client = createOpencodeClient()
  return {
    client,
    answers,
    sent,
    calls: () => sent.map(({ call }) => call),
    switchServer() {
      setRuntimeEndpoint({ apiBaseUrl: 'https://other.test', runtimeKey: 'second' })
      client.reconnectToRuntimeBaseUrl()
    },
  }
}

/** An answer that waits until it is let go. */
export function heldAnswer(body: object) {
  let release = () => {}
  const held = new Promise<void>((resolve) => (release = resolve))
  return { release, answer: () => held.then(() => body) }
}

export const location = { directory: '/repo', project: { id: 'p', directory: '/repo', canonical: '/repo' } }
