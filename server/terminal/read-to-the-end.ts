import { readSync } from 'node:fs'
import type { ReadStream } from 'node:tty'
import type { IPty } from '@lydell/node-pty'

/** More than a terminal of the system holds. What still runs in the background may print for ever. */
const longestRest = 256 * 1024

/**
 * Where a program ends while nobody reads, as when it was paused or this server busy, Node takes the first piece of the rest for
 * all of it, and the library closes the terminal a moment later. So whatever is left is fetched before the end is told.
 */
export function readToTheEnd(pty: IPty): void {
  const { _socket: socket, fd } = pty as unknown as { _socket?: ReadStream; fd: number }
  if (!socket || process.platform === 'win32') return
  const push = socket.push.bind(socket)
  const fetchRest = () => {
    let fetched = 0
    for (let piece = readPiece(fd); piece; piece = fetched < longestRest ? readPiece(fd) : null) {
      fetched += piece.length
      push(piece)
    }
  }
  socket.push = (chunk: unknown, encoding?: BufferEncoding) => {
    if (chunk === null) fetchRest()
    return push(chunk, encoding)
  }
  const destroy = socket.destroy.bind(socket)
  socket.destroy = (error) => {
    if (!socket.destroyed && !socket.readableEnded) {
      fetchRest()
      // Reading tells the listeners, too.
      while (socket.readableLength > 0 && socket.read() !== null);
    }
    return destroy(error)
  }
}

function readPiece(fd: number): Buffer | null {
  try {
    const piece = Buffer.alloc(4096)
    const length = readSync(fd, piece)
    return length > 0 ? piece.subarray(0, length) : null
  } catch {
    // Nothing is left.
    return null
  }
}
