import type { RelayTunnel } from './transport'

// The window's server as it is now. Everybody reads it through endpoint.ts; this file stands apart because the
// parts that a switch sets in motion (URL token, URL builder) need to read it too.

export type RuntimeState = {
  /** Empty: the server that served the page. */
  apiBaseUrl: string
  /** Names the server; keys every cache and every stored record that belongs to it. */
  runtimeKey: string
  sshForwarded: boolean
  /** Headers that every request to this server carries. */
  headers: Record<string, string>
  clientToken: string | null
  relayTunnel: RelayTunnel | null
  /** Raised with every switch. */
  generation: number
}

let state: RuntimeState = {
  apiBaseUrl: '',
  runtimeKey: '',
  sshForwarded: false,
  headers: {},
  clientToken: null,
  relayTunnel: null,
  generation: 0,
}

export function runtimeState(): Readonly<RuntimeState> {
  return state
}

export function changeRuntimeState(change: Partial<RuntimeState>): void {
  state = { ...state, ...change }
}
