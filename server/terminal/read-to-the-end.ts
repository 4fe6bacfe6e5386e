import type { ReadStream } from 'node:tty'
import type { IPty } from '@lydell/node-pty'

const pause = 20

/**
 * The library gives up a moment after a program's end what nobody has read by then. Where it was paused, or this server busy, the
 * last lines of a long output would be lost: so `resume` is called first, and the rest gets time.
 */
export function readToTheEnd(pty: IPty, resume: () => void): void {
  const { _socket: socket } = pty as unknown as { _socket?: ReadStream }
  if (!socket || process.platform === 'win32') return
  const destroy = socket.destroy.bind(socket)
  socket.destroy = (error) => {
    // Reading tells the listeners, too.
    while (socket.readableLength > 0 && socket.read() !== null);
    if (error || socket.readableEnded) return destroy(error)
    resume()
    let known = -1
    const endOnceRead = () => {
      if (socket.bytesRead === known) return void destroy()
      known = socket.bytesRead
      // However late the timer comes, something could be read between two of these.
      setTimeout(() => setImmediate(() => setImmediate(endOnceRead)), pause)
    }
    endOnceRead()
    return socket
  }
}
