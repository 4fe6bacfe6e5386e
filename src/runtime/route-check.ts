import { runtimeState } from './endpoint-state'

let check: Promise<unknown> | null = null

/**
 * Whoever answers at the address of the window's server has yet to say who it is, as after a change of network. Until then nothing is
 * sent there.
 */
export function holdRequests(until: Promise<unknown>): void {
  const own: Promise<unknown> = until
    .catch(() => {})
    .then(() => {
      // Callers that waited for a check that was given up wait for the next one.
      if (check !== own) return check
      check = null
    })
  check = own
}

/** Null: the way is sure, as that through the relay always is. */
export function routeCheck(): Promise<unknown> | null {
  return runtimeState().relayTunnel ? null : check
}
