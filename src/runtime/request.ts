import { withCode } from '../lib/error-code'
import { meantServerHeader } from '../contract/meant-server'
import { parseUrl } from '../lib/parse-url'
import { runtimeState } from './endpoint-state'
import { meantServer, tellOfOtherServer } from './page-server'
import { platformFetch, wrapPlatformFetch } from './platform-fetch'
import { logRequest } from './request-log'
import { routeCheck } from './route-check'
import { reportRouteTrouble } from './route-trouble'
import { appendQuery, joinServerPath, originOf, pageOrigin, type Query, toServerPath, withoutTrailingSlash } from './server-address'
import type { RelayTunnel } from './transport'
import { sendWaitingRead } from './waiting-requests'
import { windowHeaders } from './window-key'

export type RuntimeFetchOptions = RequestInit & {
  query?: Query
  /** The project folder the request is about. */
  directory?: string | null
  /** Of a change: however often it arrives, the server makes it once. So it goes out again when the way to the server was lost. */
  isRepeatable?: boolean
}

type HeaderPair = [name: string, value: string]
type HeaderSource = HeadersInit | undefined

/**
 * Sends a request to the window's server: adds what the server needs, takes the relay tunnel when one is active,
 * and lets equal reads that run at the same time share one answer. A read with an abort signal is never shared:
 * pass one where the answer must not be older than the call. An HTTP error is an answer; nothing is retried.
 */
export async function runtimeFetch(target: string | URL | Request, options: RuntimeFetchOptions = {}): Promise<Response> {
  const { query, directory, isRepeatable, ...init } = options
  const address = appendQuery(appendQuery(addressOf(target), query), directoryQuery(target, query, directory))
  const request = target instanceof Request ? await readdress(target, address) : null
  const first = findRoute(address, request !== null)
  const headersFor = ({ isRuntime }: Route) =>
    mergeHeaders(
      directory ? { 'x-opencode-directory': directory } : undefined,
      init.headers,
      request?.headers,
      isRuntime ? runtimeHeaders() : undefined,
    )
  const method = (init.method ?? request?.method ?? 'GET').toUpperCase()

  const send = async (signal = init.signal) => {
    const check = first.isRuntime && routeCheck()
    if (check) await check
    const route = followRuntime(first)
    const headers = headersFor(route)
    recordRequestStart(route.address, headers)
    const sent = { ...init, signal, method, headers: encodeRequestHeaderValues(headers) ?? headers }
    const response = await sendAlong(route, request, sent).catch((failure: unknown) => {
      if (route.isRuntime && !signal?.aborted) reportRouteTrouble()
      throw failure
    })
    recordRequestStatus(route.address, response.status, route.isRuntime)
    return response
  }
  const sendAgain = () =>
    import('./repeatable-changes').then(
      (module) => module.sendRepeatableChange(send, init),
      () => send(),
    )
  if (!isRead(method)) return sendWrite(isRepeatable ? sendAgain : send)
  const read = () => (first.isRuntime ? sendWaitingRead(send, init.signal ?? request?.signal) : send())
  return init.signal || request ? read() : shareRead(`${method} ${first.address} ${JSON.stringify(headersFor(first))}`, read)
}

function addressOf(target: string | URL | Request): string {
  return target instanceof Request ? target.url : String(target)
}

/** Calls that name their directory themselves keep it. */
function directoryQuery(target: string | URL | Request, query: Query | undefined, directory: string | null | undefined) {
  if (!directory) return undefined
  const named = query instanceof URLSearchParams ? query.has('directory') : query?.directory != null
  return named || /[?&]directory=/.test(addressOf(target)) ? undefined : { directory }
}

// ---- where a request goes

type Route = {
  address: string
  /** Whether the window's own server answers: only then its headers and token go along. */
  isRuntime: boolean
  tunnel: RelayTunnel | null
  /** Of the server that was meant. */
  runtimeKey: string
  path: string | null
}

/** The paths that only a Morvalen server answers. The page's own files are not among them. */
const runtimePath = /^\/(api|auth|health)(?=[/?#]|$)/

function findRoute(address: string, isRequest: boolean): Route {
  const { relayTunnel, runtimeKey } = runtimeState()
  const isBarePath = parseUrl(address) === null
  const path = isBarePath ? toServerPath(address) : pathAtRuntime(address, isRequest)
  // With a tunnel the base address is the page's own: its files still come from there.
  if (path !== null && (!relayTunnel || isBarePath || runtimePath.test(path))) return routeTo(path, isBarePath)
  return { address, isRuntime: false, tunnel: null, runtimeKey, path: null }
}

function routeTo(path: string, isBarePath: boolean): Route {
  const { apiBaseUrl, relayTunnel: tunnel, runtimeKey } = runtimeState()
  const base = apiBaseUrl || (isBarePath ? '' : pageOrigin())
  return { address: tunnel ? path : joinServerPath(base, path), isRuntime: true, tunnel, runtimeKey, path }
}

/** What had to wait, or is sent once more, takes the way on which the window reaches the same server by now. */
function followRuntime(route: Route): Route {
  if (route.path === null) return route
  // The token that would go along belongs to another server.
  if (route.runtimeKey !== runtimeState().runtimeKey) throw withCode(new Error('Runtime changed'), 'server-changed')
  return routeTo(route.path, parseUrl(route.address) === null)
}

/** The path of an absolute address at the window's server, or null when the address leads elsewhere. */
function pathAtRuntime(address: string, isRequest: boolean): string | null {
  const base = withoutTrailingSlash(runtimeState().apiBaseUrl) || pageOrigin()
  const url = parseUrl(address)
  if (!url) return null
  const path = url.pathname + url.search
  const baseUrl = parseUrl(base)
  if (baseUrl && url.origin === baseUrl.origin) {
    const prefix = withoutTrailingSlash(baseUrl.pathname)
    if (path.startsWith(`${prefix}/`)) return path.slice(prefix.length)
  }
  // A request object has no relative address: one made from a bare path carries the page's own origin.
  return isRequest && url.origin === originOf(pageOrigin()) && runtimePath.test(path) ? path : null
}

async function sendAlong(route: Route, request: Request | null, init: RequestInit): Promise<Response> {
  const { path, runtimeKey } = route
  const settle = path === null ? undefined : logRequest({ runtimeKey, method: init.method ?? request?.method ?? 'GET', address: path })
  try {
    const response = await sendBy(route, request, init)
    if (route.isRuntime && response.headers.has(meantServerHeader)) {
      tellOfOtherServer()
      throw new Error('Another server answers at the address of this page')
    }
    settle?.(response.status)
    return response
  } catch (failure) {
    const isCalledOff = init.signal?.aborted && (init.signal.reason as Error | undefined)?.name !== 'TimeoutError'
    settle?.(isCalledOff ? null : 0)
    throw failure
  }
}

async function sendBy({ tunnel, address }: Route, request: Request | null, init: RequestInit): Promise<Response> {
  if (tunnel) return tunnel.fetch(request ?? address, init)
  return platformFetch(request ? await readdress(request, address) : address, init)
}

/** The same request for another address. The body is read first: browsers don't send a stream over every protocol. */
async function readdress(request: Request, address: string): Promise<Request> {
  if (request.url === address) return request
  const { method, credentials, cache, redirect, referrerPolicy, integrity, keepalive, signal } = request
  const body = isRead(method) ? undefined : await request.arrayBuffer()
  return new Request(address, {
    method,
    credentials,
    cache,
    redirect,
    referrerPolicy,
    integrity,
    keepalive,
    signal,
    body,
    headers: request.headers,
  })
}

// ---- headers

function runtimeHeaders(): Record<string, string> {
  const { headers, clientToken, apiBaseUrl, relayTunnel } = runtimeState()
  const serverId = meantServer()
  return {
    ...(clientToken && { Authorization: `Bearer ${clientToken}` }),
    ...headers,
    ...windowHeaders(apiBaseUrl, relayTunnel !== null),
    ...(serverId && { [meantServerHeader]: serverId }),
  }
}

/** The first source to name a header wins: what the caller says goes before what the server needs. */
function mergeHeaders(...sources: HeaderSource[]): HeaderPair[] {
  const merged = new Map<string, HeaderPair>()
  for (const headers of sources) {
    for (const [name, value] of headerPairs(headers)) {
      const key = name.toLowerCase()
      if (!merged.has(key)) merged.set(key, [name, value])
    }
  }
  return [...merged.values()]
}

function headerPairs(headers: HeaderSource): HeaderPair[] {
  if (!headers) return []
  if (headers instanceof Headers) return [...headers]
  return (Array.isArray(headers) ? headers : Object.entries(headers)) as HeaderPair[]
}

/**
 * Headers carry ASCII only, and lose blanks at their ends. Answers the list with such values percent-encoded, or
 * nothing when all can travel as they are.
 */
export function encodeRequestHeaderValues(headers: HeadersInit | undefined): HeaderPair[] | undefined {
  let changed = false
  let directoryEncoded = false
  const encoded = headerPairs(headers).map(([name, value]): HeaderPair => {
    if (/^[\x21-\x7e]([\x20-\x7e]*[\x21-\x7e])?$|^$/.test(value)) return [name, value]
    changed = true
    if (name.toLowerCase() === 'x-opencode-directory') directoryEncoded = true
    return [name, encodeURIComponent(value)]
  })
  if (directoryEncoded) encoded.push(['x-opencode-directory-encoding', 'uri'])
  return changed ? encoded : undefined
}

// ---- equal reads that run at the same time

type SharedRead = { answer: Promise<Response>; callers: number }

const sharedReads = new Map<string, SharedRead>()

function isRead(method: string): boolean {
  return method === 'GET' || method === 'HEAD'
}

async function shareRead(request: string, send: () => Promise<Response>): Promise<Response> {
  // Through a tunnel every server has the same paths: the answer of the last one must not count for the next.
  const key = `${runtimeState().generation} ${request}`
  const read = sharedReads.get(key) ?? startSharedRead(key, send)
  read.callers += 1
  const response = await read.answer
  return read.callers > 1 ? response.clone() : response
}

function startSharedRead(key: string, send: () => Promise<Response>): SharedRead {
  const answer = send().finally(() => {
    if (sharedReads.get(key) === read) sharedReads.delete(key)
  })
  const read: SharedRead = { answer, callers: 0 }
  sharedReads.set(key, read)
  return read
}

/** A read that follows a write must see it, so it may not join one that began earlier. */
async function sendWrite(send: () => Promise<Response>): Promise<Response> {
  try {
    return await send()
  } finally {
    sharedReads.clear()
  }
}

// ---- watching requests

export type RequestObserver = {
  started?(address: string, headers: HeaderPair[]): void
  answered?(address: string, status: number, isRuntime: boolean): void
}

const observers = new Set<RequestObserver>()

/** For diagnostics and the session check. An observer must not change or delay anything. */
export function observeRequests(observer: RequestObserver): () => void {
  observers.add(observer)
  return () => observers.delete(observer)
}

function recordRequestStart(address: string, headers: HeaderPair[]): void {
  for (const observer of observers) observer.started?.(address, headers)
}

function recordRequestStatus(address: string, status: number, isRuntime: boolean): void {
  for (const observer of observers) observer.answered?.(address, status, isRuntime)
}

// ---- code that calls the browser's fetch

/** Libraries that know nothing of `runtimeFetch` still reach the window's server when they name one of its paths. */
export function installRuntimeFetchPatch(): void {
  wrapPlatformFetch(async (input, init) => {
    const address = addressOf(input)
    const request = input instanceof Request ? input : null
    const first = findRoute(address, request !== null)
    // A bare path may also name one of the page's own files.
    const isOwnFile = parseUrl(address) === null && !runtimePath.test(address)
    if (!first.isRuntime || isOwnFile) return platformFetch(input, init)
    await routeCheck()
    const route = followRuntime(first)
    const headers = mergeHeaders(init?.headers, request?.headers, runtimeHeaders())
    recordRequestStart(route.address, headers)
    return sendAlong(route, request, { ...init, headers: encodeRequestHeaderValues(headers) ?? headers })
  })
}
