import type { UrlToken } from '../../src/contract/access'

/** By which way requests come: from this machine or its network directly, through a tunnel on the internet, or through the relay. */
export type Way = 'machine' | 'network' | 'tunnel' | 'relay'

/**
 * `address` tells those apart who guess passwords, and `source` those who come by one proxy, as far as it can be believed. `onAuthority`
 * hears who has shown theirs.
 */
export type Arrival = { way: Way; address: string; source?: string; onAuthority?(caller: Caller): void }

/** "local": whoever reaches a server without a password from its own machine. The others have signed in, or are paired devices. */
export type Caller = {
  kind: 'local' | 'session' | 'client'
  /** Of the session or device; empty for "local". */
  id: string
  way: Way
  /** Fires when the right ends. Whatever is open or was given out for this caller ends with it. */
  ended: AbortSignal
}

/** A caller as written down beside what is kept for them. */
export type Holder = Pick<Caller, 'kind' | 'id'>

export type Authority = {
  /** Who makes this request, or null when it shows no valid authority. `allowUrlToken`: GET streams, sockets, assets. */
  identify(request: Request, options: { allowUrlToken: boolean }): Promise<Caller | null>
  /** Whether the address carries a URL token that was given out here. */
  holdsUrlToken(request: Request): boolean
  /** A token for addresses of streams, sockets and pictures, which speaks for this caller. One with a scope opens only that. */
  mintUrlToken(caller: Caller, scope?: string): UrlToken
  /** Whether somebody's right still holds, for what is kept on disk for them. */
  isValid(holder: Holder): boolean
  /** Something of this caller is open, although it may ask for nothing. */
  noteUse(caller: Caller): void
}
