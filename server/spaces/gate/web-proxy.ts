import { createServer, request as sendRequest, type IncomingHttpHeaders, type IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import { parseUrl } from '../../../src/lib/parse-url'
import { lookupPublic } from '../../notifications/push-address'
import { connectionHeaders } from '../../opencode/link/http-request'
import type { Gatekeeper } from './gatekeeper'

const longestConnecting = 30_000

/** Carries the requests of the programs in a space, which take it for their web proxy. Answers what takes in their connections. */
export function createWebProxy(gatekeeper: Gatekeeper): (connection: Duplex) => void {
  const server = createServer({ keepAliveTimeout: 0 })

  server.on('connect', (request: IncomingMessage, connection: Duplex, head: Buffer) => {
    const target = parseUrl(`http://${request.url}`)
    const [host, port] = [hostOf(target), Number(/:(\d+)$/.exec(request.url ?? '')?.[1])]
    connection.on('error', () => {})
    const refuse = (reason: string) =>
      connection.end(`HTTP/1.1 403 Forbidden\r\ncontent-type: text/plain\r\nconnection: close\r\n\r\n${explain(host, reason)}`)
    const reason = gatekeeper.enter(host, port)
    if (reason) return refuse(reason)
    const way = connect({ ...findWay(gatekeeper, host, port), timeout: longestConnecting, allowHalfOpen: true })
    let isOpen = false
    way.on('connect', () => {
      isOpen = true
      way.setTimeout(0)
      connection.write('HTTP/1.1 200 Connection established\r\n\r\n')
      way.write(head)
      way.pipe(connection).pipe(way)
    })
    way.on('timeout', () => way.destroy(new Error('No answer.')))
    way.on('error', (error) => (isOpen ? connection.destroy() : refuse(noteFailure(gatekeeper, host, port, error))))
    way.on('close', () => gatekeeper.leave())
    connection.on('close', () => way.destroy())
  })

  server.on('request', (request, response) => {
    const target = parseUrl(request.url ?? '')
    const [host, port] = [hostOf(target), Number(target?.port) || 80]
    const refuse = (reason: string) => response.writeHead(403, { 'content-type': 'text/plain' }).end(explain(host, reason))
    if (target?.protocol !== 'http:') return void response.writeHead(400).end('This is a proxy.\n')
    const reason = gatekeeper.enter(host, port)
    if (reason) return void refuse(reason)
    // A server may have pages of several names, and only this one was asked about.
    // Node.js throws where it can't read them. Programs send them as a header.
    target.username = target.password = ''
    const way = findWay(gatekeeper, host, port)
    const headers = { ...withoutConnection(request.headers), host: way.host === host ? target.host : `${way.host}:${port}` }
    const onward = sendRequest(target, {
      method: request.method,
      headers,
      hostname: way.host,
      lookup: way.lookup,
      agent: false,
      timeout: longestConnecting,
    })
    onward.on('response', (answer) => {
      const { statusCode = 0 } = answer
      response.writeHead(statusCode < 200 ? 502 : statusCode, withoutConnection(answer.headers))
      answer.pipe(response).on('error', () => answer.destroy())
    })
    onward.on('error', (error) => (response.headersSent ? response.destroy() : refuse(noteFailure(gatekeeper, host, port, error))))
    onward.on('close', () => gatekeeper.leave())
    response.on('close', () => onward.destroy())
    request.pipe(onward)
  })

  server.on('clientError', (_error, connection) => connection.destroy())
  return (connection) => void server.emit('connection', connection)
}

/** Only what the user has entered themselves may lie in their own network. */
function findWay(gatekeeper: Gatekeeper, host: string, port: number): { host: string; port: number; lookup?: typeof lookupPublic } {
  const service = gatekeeper.findService(host, port)
  return service?.isOfUser ? { host: service.host, port } : { host, port, lookup: lookupPublic }
}

/** Node.js throws when it is to pass on some that fit only the connection they came by. How a request's end is told has to stay. */
function withoutConnection(headers: IncomingHttpHeaders): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => name === 'transfer-encoding' || !connectionHeaders.test(name)))
}

const hostOf = (target: URL | null) => target?.hostname.replace(/^\[|\]$/g, '') ?? ''

/** Only what the gatekeeper has forbidden stands in its journal; a machine that is off is no news. */
function noteFailure(gatekeeper: Gatekeeper, host: string, port: number, { code }: NodeJS.ErrnoException): string {
  const reason = code === 'EACCES' ? 'blocked-address' : /^(ENOTFOUND|EAI_.*|ENODATA)$/.test(code ?? '') ? 'unresolved' : null
  if (reason) gatekeeper.refuse(host, port, reason)
  return reason ?? 'no-answer'
}

function explain(host: string, reason: string): string {
  if (reason === 'no-answer') return `${host} does not answer.\n`
  return `This isolated space may not reach ${host} (${reason}).${reason === 'not-on-allowlist' ? ' Its user can allow that.' : ''}\n`
}
