import { messageStreamPath } from '../../contract/opencode'
import { lacksSockets } from '../../runtime/endpoint'
import { isVSCodeWebView } from '../../runtime/platform'
import { openRuntimeSocket } from '../../runtime/socket'
import type { RuntimeSocket } from '../../runtime/transport'
import { ensureRealtimeAuthToken } from '../../runtime/url-token'
import { getRuntimeUrls } from '../../runtime/urls'

const pauseBetweenTrials = 60_000
/** A web socket that closes sooner does not work here. */
const soundSocketTime = 2_000

/** Tells when a web socket works again: the last one may have failed because the server was only busy. */
export function awaitSoundSocket(signal: AbortSignal, onSound: () => void): void {
  if (typeof WebSocket === 'undefined' || isVSCodeWebView() || lacksSockets()) return
  const timer = setTimeout(async () => {
    const isSound = await ensureRealtimeAuthToken()
      .then(() => isSoundSocket(openRuntimeSocket(getRuntimeUrls().websocket(messageStreamPath)), signal))
      .catch(() => false)
    if (signal.aborted) return
    if (isSound) onSound()
    else awaitSoundSocket(signal, onSound)
  }, pauseBetweenTrials)
  signal.addEventListener('abort', () => clearTimeout(timer))
}

/** Whether the socket says that it is ready, and then lasts. */
async function isSoundSocket(socket: RuntimeSocket, signal: AbortSignal): Promise<boolean> {
  try {
    return await new Promise<boolean>((resolve) => {
      socket.onmessage = () => setTimeout(() => resolve(true), soundSocketTime)
      socket.onclose = socket.onerror = () => resolve(false)
      signal.addEventListener('abort', () => resolve(false))
    })
  } finally {
    socket.onmessage = socket.onclose = socket.onerror = null
    socket.close()
  }
}
