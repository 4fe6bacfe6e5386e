// What a way to the server offers. The browser itself is one; the encrypted relay tunnel is the other.

/** What the application uses of a web socket, whoever opened it. */
export type RuntimeSocket = {
  /** 0 connecting, 1 open, 2 closing, 3 closed */
  readonly readyState: number
  binaryType?: BinaryType
  send(data: string | ArrayBuffer | ArrayBufferView<ArrayBuffer> | Blob): void
  close(code?: number, reason?: string): void
  onopen: (() => void) | null
  onmessage: ((event: { data: string | ArrayBuffer }) => void) | null
  onerror: (() => void) | null
  onclose: ((event: { code: number; reason: string }) => void) | null
}

export type RelayDescriptor = { relayUrl: string; serverId: string; hostEncPubJwk: JsonWebKey }

export type RelayTunnelStatus = {
  state: 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'error'
  lastError?: string
  /** The relay has refused this application: nothing is tried again by itself. */
  terminal?: true
  closeCode?: number
}

export type RelayTunnel = {
  getStatus(): RelayTunnelStatus
  subscribeStatus(listener: (status: RelayTunnelStatus) => void): () => void
  /** Tries again after a refusal. */
  retry(): void
  /** Takes a server path, a URL or a request, like the browser's fetch. */
  fetch(input: string | URL | Request, init?: RequestInit): Promise<Response>
  openWebSocket(path: string, protocols?: string[]): RuntimeSocket
  close(): void
  /** For a way that is no longer taken: closes after the last request and socket under way. */
  closeWhenIdle(): void
}

let openTunnel: ((relay: RelayDescriptor) => RelayTunnel) | null = null

/** The relay client enters itself here. It may answer the tunnel in use when that leads to the same server. */
export function registerRelayTunnels(open: (relay: RelayDescriptor) => RelayTunnel): void {
  openTunnel = open
}

export function openRelayTunnel(relay: RelayDescriptor): RelayTunnel {
  if (!openTunnel) throw new Error('This server can only be reached through the relay, which is not available here.')
  return openTunnel(relay)
}
