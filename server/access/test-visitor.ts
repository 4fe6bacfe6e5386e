/*
 * Plays one client of a server for the tests: requests and WebSockets run over connections that
 * `services.connect` makes for the given arrival. Cookie and window key live in the closure. `ask`
 * sends the latest ones and replaces them when an answer brings new ones, and sockets carry them
 * too, so a sign-in must be awaited before the calls that rely on it.
 */
import { once } from 'node:events'
import { type IncomingMessage, request as send } from 'node:http'
import type { Socket } from 'node:net'
import { WebSocket } from 'ws'
import { windowHeader } from '../../src/contract/window-header'
import { isRecord } from '../../src/lib/is-record'
import type { Services } from '../services'
import type { Arrival } from './caller'

export type Answer<Body> = { status: number; headers: IncomingMessage['headers']; body: Body }

/** For tests: a window that comes to a server by this way, with a cookie jar, the key that belongs to the cookie, and perhaps a token. */
export function createVisitor(services: Services, arrival: Partial<Arrival> = {}, token?: string) {
  const { port } = services.environment
  let cookie = ''
  let windowKey = '1'
  // Built anew for each call, so that it carries the cookie and key of that moment. What `arrival`
  // holds wins over the two defaults.
  const connection = () => {
    const createConnection = () => services.connect({ way: 'machine', address: '127.0.0.1', ...arrival }) as Socket
    const headers = {
      host: `localhost:${port}`,
      [windowHeader]: windowKey,
      ...(cookie && { cookie }),
      ...(token && { authorization: `Bearer ${token}` }),
    }
    return { createConnection, headers }
  }

  async function ask<Body = Record<string, unknown>>(
    method: string,
    path: string,
    body?: object,
    headers: Record<string, string> = {},
  ): Promise<Answer<Body>> {
    const own = connection()
    const request = send({ ...own, method, path, headers: { ...own.headers, ...headers } })
    request.end(body && JSON.stringify(body))
    const [response] = (await once(request, 'response')) as [IncomingMessage]
    const text = Buffer.concat(await response.toArray()).toString()
    const [given] = response.headers['set-cookie'] ?? []
    // Keeps name and value and drops the attributes: `a=b; Path=/` becomes `a=b`. Of several
    // cookies only the first is looked at.
    if (given) cookie = given.split(';')[0]!
    // An empty body becomes null, and one that is no JSON makes the call reject.
    const answer = text ? JSON.parse(text) : null
    if (isRecord(answer) && typeof answer.windowKey === 'string') windowKey = answer.windowKey
    return { status: response.statusCode!, headers: response.headers, body: answer as Body }
  }

  return {
    ask,
    cookie: () => cookie,
    windowKey: () => windowKey,
    /** The status of a call that everybody with authority may make. */
    isIn: async () => (await ask('GET', '/api/version')).status === 200,
    async openSocket(path: string): Promise<WebSocket> {
      const socket = new WebSocket(`ws://localhost:${port}${path}`, connection())
      // Rejects when the socket emits an error before it is open.
      await once(socket, 'open')
      return socket
    },
  }
}

export type Visitor = ReturnType<typeof createVisitor>
