import type { IncomingHttpHeaders } from 'node:http'
import { isIP } from 'node:net'
import type { Duplex } from 'node:stream'
import type { Arrival, Caller } from '../access/caller'
import { networkOf } from '../access/guess-limits'
import { isPublicAddress } from '../notifications/push-address'
import { type Connection, isOwnConnection } from './connection-owner'
import { HttpFailure } from './failure'

const arrivals = new WeakMap<Request, Arrival>()
const callers = new WeakMap<Request, Caller>()

export function noteArrival(request: Request, arrival: Arrival): void {
  arrivals.set(request, arrival)
}

/** How a request came here. One of which nobody knows that gets no more than a stranger's. */
export function arrivalOf(request: Request): Arrival {
  return arrivals.get(request) ?? { way: 'network', address: '' }
}

/** A machine may also reach itself by its address in the network. Its other accounts come like strangers from there. */
export function readArrival(socket: Duplex & Connection): Arrival {
  const { remoteAddress = '', localAddress } = socket
  const address = remoteAddress.replace(/^::ffff:/, '')
  const isHere =
    address === '::1' || (isIP(address) === 4 && address.startsWith('127.')) || (address !== '' && remoteAddress === localAddress)
  return { way: isHere && isOwnConnection(socket) ? 'machine' : 'network', address }
}

const proxyHeaders = ['forwarded', 'x-forwarded-for', 'x-forwarded-host', 'x-real-ip']

/** A proxy on this machine brings people from elsewhere, who must not pass for its own. One nearby may tell them apart. */
export function seeThroughProxy(arrival: Arrival, headers: IncomingHttpHeaders): Arrival {
  if (arrival.way !== 'machine' && arrival.way !== 'network') return arrival
  if (!proxyHeaders.some((name) => headers[name] !== undefined)) return arrival
  const source = isPublicAddress(arrival.address) ? undefined : (sourceOf(arrival, headers) ?? undefined)
  return { ...arrival, way: 'network', source }
}

/**
 * Tells visitors apart where room is shared out. No right may rest on it, since a proxy may hand on what they say of themselves. Null:
 * whoever comes from nearby, or through a proxy there that doesn't name them.
 */
export function sourceOf({ address }: Arrival, headers: IncomingHttpHeaders): string | null {
  if (isPublicAddress(address)) return networkOf(address)
  const named = String(headers['x-forwarded-for'] ?? '')
  // Each proxy adds whom it was reached by at the end.
  const last = named.slice(named.lastIndexOf(',') + 1).replace(/^\s*(::ffff:)?|\s+$/gi, '')
  return isIP(last) ? networkOf(last) : null
}

export function noteCaller(request: Request, caller: Caller): void {
  callers.set(request, caller)
}

/** For the log. */
export function describeVisitor(request: Request): string {
  const { way, address } = arrivalOf(request)
  return `Somebody at ${address} (${way})`
}

/** Whoever makes a guarded call, while their right holds. Ask after reading the body: its end may be held back until others are sent away. */
export function callerOf(request: Request): Caller {
  const caller = callers.get(request)
  if (!caller || caller.ended.aborted) throw new HttpFailure(401, 'Sign in first.', { code: 'signed-out' })
  return caller
}
