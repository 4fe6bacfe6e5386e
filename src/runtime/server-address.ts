import { parseUrl } from '../lib/parse-url'

export { isLoopbackHost } from '../lib/typed-address'

// Small facts about server addresses. None of these functions throws for a text that is no address.

/** The origin of an address, or null. Addresses of schemes without an origin (file:) have none. */
export function originOf(text: string): string | null {
  const origin = parseUrl(text)?.origin
  return origin === undefined || origin === 'null' ? null : origin
}

/** The page's own address; the empty text outside a browser. */
export function pageOrigin(): string {
  return typeof location === 'undefined' ? '' : location.origin
}

/** Browsers open no connection to this port: it stands for a server that can't be reached in this network. */
export const nowhere = 'http://127.0.0.1:1'

export function withoutTrailingSlash(address: string): string {
  return address.trim().replace(/\/+$/, '')
}

/**
 * Begins a path with exactly one slash. Browsers read two (or a backslash) as the start of another server's name,
 * and a path made from somebody else's text must not lead there.
 */
export function toServerPath(path: string): string {
  return path.replace(/^[\s/\\]*/, '/')
}

export function joinServerPath(base: string, path: string): string {
  return withoutTrailingSlash(base) + toServerPath(path)
}

export type QueryValue = string | number | boolean | null | undefined
export type Query = URLSearchParams | Record<string, QueryValue>

/** Adds the parameters that have a value, in their order, behind the ones the address already has. */
export function appendQuery(address: string, query: Query | undefined): string {
  if (!query) return address
  const added = new URLSearchParams()
  const entries = query instanceof URLSearchParams ? [...query] : Object.entries(query)
  for (const [name, value] of entries) {
    if (value !== undefined && value !== null) added.append(name, String(value))
  }
  const text = added.toString()
  if (!text) return address
  const [body = '', hash] = address.split('#', 2)
  const separator = body.includes('?') ? (/[?&]$/.test(body) ? '' : '&') : '?'
  return body + separator + text + (hash === undefined ? '' : `#${hash}`)
}
