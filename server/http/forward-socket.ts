import type { WebSocket } from 'ws'

/** What one side has not taken yet. More of it waits where it comes from. */
const mostWaitingBytes = 256 * 1024

/** Hands on message by message, unread and no faster than the other side takes them, and at last why it was closed. */
export function forwardSocket(from: WebSocket, to: WebSocket): void {
  from.on('message', (data: Buffer, isBinary) => {
    if (to.readyState !== to.OPEN) return
    to.send(data, { binary: isBinary }, () => {
      if (from.isPaused && to.bufferedAmount < mostWaitingBytes) from.resume()
    })
    if (to.bufferedAmount >= mostWaitingBytes) from.pause()
  })
  from.once('close', (code: number, reason: Buffer) => {
    if (isSendable(code)) to.close(code, reason)
    else to.close(1001)
  })
}

/** The other codes only say how a connection broke. */
function isSendable(code: number): boolean {
  return code >= 3000 || (code >= 1000 && code <= 1014 && ![1004, 1005, 1006].includes(code))
}
