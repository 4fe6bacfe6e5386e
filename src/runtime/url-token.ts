import { type ProxiedServer, proxiedServersPath } from '../contract/realtime-proxy'
import { isRecord } from '../lib/is-record'
import { runtimeState } from './endpoint-state'
import { platformFetch } from './platform-fetch'
import { getRealtimeProxyOrigin } from './realtime-proxy'
import { routeCheck } from './route-check'
import { joinServerPath, originOf } from './server-address'
import { windowHeaders } from './window-key'

// Streams, sockets and pictures can't carry headers: a short-lived token in their address lets them in.

export type UrlToken = { token: string; expiresAt: number }

const none: UrlToken = { token: '', expiresAt: 0 }
/** A token is renewed this long before it runs out, so that an address built now still opens. */
const renewalMargin = 60_000

// ---- the server the window talks to

let current = none
/** Raised whenever the token is dropped: the answer to an older request is then worthless. */
let generation = 0
let minting: Promise<string> | null = null
let mintingSince = 0
/** In milliseconds. What waits longer may be asked on a connection that died in a sleep: the next one asks for itself. */
const usualAnswer = 1_000

export function currentRuntimeUrlToken(): string {
  return current.token
}

/** Whether addresses that are built now can still be opened a while later. */
export const hasFreshUrlToken = (): boolean => isUsable(current)

export function clearRuntimeUrlToken(): void {
  abandonTokenRequest()
  current = none
}

/** The way on which a new token was asked for is given up. The one in use is the server's, however it is reached. */
export function abandonTokenRequest(): void {
  generation += 1
  minting = null
}

/** Resolves as soon as stream and socket addresses can be built; mints a token when there is no usable one. */
export async function ensureRealtimeAuthToken(apiBaseUrl = runtimeState().apiBaseUrl): Promise<void> {
  const check = routeCheck()
  // By then the window may reach its server by another address.
  if (check) return check.then(() => ensureRealtimeAuthToken())
  const proxyOrigin = getRealtimeProxyOrigin()
  await Promise.all([
    isUsable(current) ? null : ensureRuntimeUrlToken(apiBaseUrl),
    proxyOrigin === null || currentLocalUrlToken(proxyOrigin) ? null : ensureLocalRuntimeUrlToken(proxyOrigin),
    proxyOrigin === null ? null : announceServer(proxyOrigin),
  ])
}

/** Mints a new token for this window. All who ask meanwhile share the one request. */
export function ensureRuntimeUrlToken(apiBaseUrl: string): Promise<string> {
  if (minting && Date.now() - mintingSince < usualAnswer) return minting
  mintingSince = Date.now()
  const mint = mintAndStore(apiBaseUrl).finally(() => {
    if (minting === mint) minting = null
  })
  minting = mint
  return mint
}

async function mintAndStore(apiBaseUrl: string): Promise<string> {
  const startedIn = generation
  let minted: UrlToken
  try {
    minted = await mintRuntimeUrlToken(apiBaseUrl)
  } catch (error) {
    if (startedIn === generation) current = none
    throw error
  }
  if (startedIn !== generation) throw new Error('Runtime URL auth token response is stale')
  current = minted
  if (!minted.token) throw new Error('Runtime URL auth token response was invalid')
  return minted.token
}

/** After a sleep the browser may ask over a connection that is long dead, and would wait for ever. Then it gets a new one. */
const longestAnswer = 5_000

/** Asks the server for a token and keeps nothing. `scope` narrows what it opens. */
export async function mintRuntimeUrlToken(apiBaseUrl: string, scope?: string): Promise<UrlToken> {
  const { runtimeKey } = runtimeState()
  const path = scope ? `/auth/url-token?scope=${encodeURIComponent(scope)}` : '/auth/url-token'
  const ask = async (address?: string) => {
    const check = routeCheck()
    if (check) await check
    // By now the window may reach its server by another way, or work with another one, for which the token is not.
    const { headers, clientToken, relayTunnel, apiBaseUrl: present, runtimeKey: presentKey } = runtimeState()
    if (presentKey !== runtimeKey) throw new Error('The server has changed')
    const base = check || address === undefined ? present : address
    const request: RequestInit = {
      method: 'POST',
      headers: { ...headers, ...(clientToken && { Authorization: `Bearer ${clientToken}` }), ...windowHeaders(base, relayTunnel !== null) },
      signal: AbortSignal.timeout(longestAnswer),
    }
    return relayTunnel
      ? relayTunnel.fetch(path, request)
      : platformFetch(joinServerPath(base, path), { ...request, credentials: 'include' })
  }
  const response = await ask(apiBaseUrl).catch((error: unknown) => {
    if (error instanceof DOMException && error.name === 'TimeoutError') return ask()
    throw error
  })
  if (!response.ok) throw new Error(`Failed to mint runtime URL auth token (${response.status})`)
  return readUrlToken(await response.json().catch(() => null))
}

function readUrlToken(answer: unknown): UrlToken {
  if (!isRecord(answer) || typeof answer.token !== 'string' || !Number.isFinite(answer.expiresAt)) return none
  return { token: answer.token.trim(), expiresAt: answer.expiresAt as number }
}

function isUsable({ token, expiresAt }: UrlToken): boolean {
  return token !== '' && expiresAt - renewalMargin > Date.now()
}

// ---- the desktop shell's own local server, which proxies streams for other servers

let local = { ...none, origin: '' }
let localMinting: { origin: string; token: Promise<string> } | null = null

export function currentLocalUrlToken(origin: string): string {
  return local.origin === origin && isUsable(local) ? local.token : ''
}

let announced = { text: '', done: Promise.resolve() }

/** Tells the local server which headers the window's server needs. */
function announceServer(origin: string): Promise<void> {
  const { apiBaseUrl, headers } = runtimeState()
  const body = JSON.stringify({ url: apiBaseUrl, headers } satisfies ProxiedServer)
  const text = origin + body
  if (announced.text === text) return announced.done
  const request = {
    method: 'POST',
    credentials: 'include',
    headers: { 'content-type': 'application/json', ...windowHeaders(origin) },
    body,
  } as const
  const done = platformFetch(origin + proxiedServersPath, request).then(
    ({ ok }) => {
      if (!ok) forget()
    },
    () => forget(),
  )
  // The next stream tries again.
  const forget = () => {
    if (announced.done === done) announced = { text: '', done: Promise.resolve() }
  }
  announced = { text, done }
  return done
}

export function ensureLocalRuntimeUrlToken(origin: string): Promise<string> {
  const localOrigin = originOf(origin)
  if (localOrigin === null) return Promise.reject(new Error('Local runtime URL auth origin was invalid'))
  if (localMinting?.origin === localOrigin) return localMinting.token
  const mint = { origin: localOrigin, token: Promise.resolve('') }
  localMinting = mint
  const isStale = () => localMinting !== mint
  mint.token = mintLocalToken(localOrigin, isStale).finally(() => {
    if (localMinting === mint) localMinting = null
  })
  return mint.token
}

async function mintLocalToken(origin: string, isStale: () => boolean): Promise<string> {
  const response = await platformFetch(`${origin}/auth/url-token`, {
    method: 'POST',
    credentials: 'include',
    headers: windowHeaders(origin),
  })
  if (!response.ok) {
    if (!isStale()) local = { ...none, origin: '' }
    throw new Error(`Failed to mint local runtime URL auth token (${response.status})`)
  }
  const minted = readUrlToken(await response.json().catch(() => null))
  if (!minted.token) throw new Error('Local runtime URL auth token response was invalid')
  if (isStale()) throw new Error('Local runtime URL auth token response is stale')
  local = { ...minted, origin }
  return minted.token
}
