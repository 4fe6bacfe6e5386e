/*
 * Passes on event streams and WebSockets of other servers and adds the headers they ask for, which
 * a browser's `EventSource` and `WebSocket` can't set themselves. A caller on this machine first
 * registers a base URL with its headers. Both forwarding routes then look their address up in the
 * same map, which lives in memory only, and refuse with 403 when no base fits.
 */
import { WebSocket } from 'ws'
import { proxiedServer, proxiedServersPath, proxiedSocketPath, proxiedStreamPath } from '../../src/contract/realtime-proxy'
import { isUrlWithinBase } from '../../src/lib/url-within-base'
import type { Caller } from '../access/caller'
import { callerOf } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { forwardSocket } from '../http/forward-socket'
import type { Room } from '../services'

const largestBody = 64 * 1024

export const realtimeProxyRoom: Room = ({ http, socket }) => {
  const servers = new Map<string, Record<string, string>>()

  /** The headers for this address, which go to nobody else. */
  function headersFor(address: string, { way }: Caller): Record<string, string> {
    const server = [...servers].find(([url]) => isUrlWithinBase(address.replace(/^ws/, 'http'), url))
    if (way !== 'machine' || !server) throw new HttpFailure(403, 'This address may not be reached from here.')
    return server[1]
  }

  http.post(proxiedServersPath, async ({ req }) => {
    if (callerOf(req.raw).way !== 'machine') throw new HttpFailure(403, 'This can only be done on the computer of the server.')
    const { url, headers } = await readBody(req.raw, proxiedServer, largestBody)
    servers.set(url, headers)
    return new Response(null, { status: 204 })
  })

  http.get(proxiedStreamPath, async ({ req }) => {
    const address = req.query('url') ?? ''
    const headers = { ...headersFor(address, callerOf(req.raw)), accept: 'text/event-stream' }
    // Another server may stand behind a redirect, and the headers are not for that one.
    const answer = await fetch(address, { headers, redirect: 'manual', signal: req.raw.signal }).catch(() => null)
    if (!answer || (answer.status >= 300 && answer.status < 400)) throw new HttpFailure(502, 'The server does not answer.')
    const type = answer.headers.get('content-type') ?? ''
    // A page would be shown as one of this server.
    if (!/^text\/event-stream\b/i.test(type)) {
      // Nobody reads this body, and cancelling it ends the transfer.
      void answer.body?.cancel()
      // A 401 stays a 401, but a 200 with a page becomes a 502.
      throw new HttpFailure(answer.ok ? 502 : answer.status, 'The server does not tell its events.')
    }
    // Other headers of the far server, such as cookies, stay behind.
    return new Response(answer.body, { status: answer.status, headers: { 'content-type': type, 'cache-control': 'no-store' } })
  })

  socket(proxiedSocketPath, (near, { url, caller }) => {
    const address = url.searchParams.get('url') ?? ''
    const far = new WebSocket(address, { headers: headersFor(address, caller), perMessageDeflate: false, handshakeTimeout: 10_000 })
    // What the page says meanwhile waits on its way.
    near.pause()
    // Without a resume in both cases `near` would read nothing more, not even a close frame.
    far.once('open', () => near.resume())
    // A close follows.
    far.on('error', () => near.resume())
    forwardSocket(near, far)
    forwardSocket(far, near)
  })
}
