import { getRelayTunnel } from './endpoint'
import type { RuntimeSocket } from './transport'

/** Opens a socket whose address a `RuntimeUrlBuilder` made. Throws when it can't be created. */
export function openRuntimeSocket(url: string): RuntimeSocket {
  const tunnel = getRelayTunnel()
  if (!tunnel) return adaptWebSocket(new WebSocket(url))
  const { pathname, search } = new URL(url, location.href)
  return tunnel.openWebSocket(pathname + search)
}

/** Gives the browser's socket the form above: messages are texts or byte buffers, everything else is dropped. */
function adaptWebSocket(socket: WebSocket): RuntimeSocket {
  socket.binaryType = 'arraybuffer'
  const adapted: RuntimeSocket = {
    get readyState() {
      return socket.readyState
    },
    get binaryType() {
      return socket.binaryType
    },
    set binaryType(type) {
      if (type) socket.binaryType = type
    },
    send: (data) => socket.send(data),
    close: (code, reason) => socket.close(code, reason),
    onopen: null,
    onmessage: null,
    onerror: null,
    onclose: null,
  }
  socket.addEventListener('open', () => adapted.onopen?.())
  socket.addEventListener('error', () => adapted.onerror?.())
  socket.addEventListener('close', ({ code, reason }) => adapted.onclose?.({ code, reason }))
  socket.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
    if (typeof data === 'string' || data instanceof ArrayBuffer) adapted.onmessage?.({ data })
  })
  return adapted
}
