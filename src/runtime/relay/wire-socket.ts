import type { Bytes } from '../../lib/relay/bytes'

/** The socket to the relay, as the tunnel uses it. */
export type WireSocket = {
  readonly readyState: number
  /** What was sent and has not left yet. */
  readonly bufferedAmount: number
  send(data: string | Bytes): void
  close(code?: number, reason?: string): void
  onopen: (() => void) | null
  onmessage: ((event: { data: unknown }) => void) | null
  onclose: ((event: { code: number; reason: string }) => void) | null
  onerror: (() => void) | null
}

export function openWireSocket(url: string): WireSocket {
  const socket = new WebSocket(url)
  socket.binaryType = 'arraybuffer'
  return socket as WireSocket
}
