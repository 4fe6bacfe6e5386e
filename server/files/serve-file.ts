import { constants, type Stats } from 'node:fs'
import { open, realpath, stat, type FileHandle } from 'node:fs/promises'
import { fileTag } from '../../src/contract/files'
import { HttpFailure } from '../http/failure'
import { refusal } from './file-failures'

const chunkSize = 256 * 1024
/** Up to this size a file is answered in one piece. */
const smallFile = 1024 * 1024

export type OpenFile = { handle: FileHandle; stats: Stats }

/** Opens the regular file at `place`, whose links have been resolved. */
export async function openRegularFile(place: string): Promise<OpenFile> {
  // Opening a pipe would wait for its other end, opening a device may do something.
  refuseUnlessRegular(await stat(place))
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants
  const handle = await open(place, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const stats = await handle.stat()
    refuseUnlessRegular(stats)
    // Somebody may have put a link in the way since the path was resolved.
    if ((await realpath(place)) !== place) throw refusal('outside-workspace')
    return { handle, stats }
  } catch (error) {
    await handle.close()
    throw error
  }
}

export function refuseUnlessRegular(stats: Stats): void {
  if (stats.isDirectory()) throw refusal('is-directory')
  if (!stats.isFile()) throw new HttpFailure(400, 'Only regular files can be opened.')
}

/** Answers the file, or the part that the request's `Range` asks for, and closes it. */
export async function serveFile(request: Request, { handle, stats }: OpenFile, headers: Record<string, string>): Promise<Response> {
  const tag = fileTag(stats)
  const answerHeaders: Record<string, string> = { 'cache-control': 'no-cache', etag: tag, 'accept-ranges': 'bytes', ...headers }
  const answerWithoutBody = async (status: number) => {
    await handle.close()
    return new Response(null, { status, headers: answerHeaders })
  }

  if (request.headers.get('if-none-match')?.includes(tag)) return answerWithoutBody(304)
  const part = readRange(request, stats.size, tag)
  if (part === 'unsatisfiable') {
    answerHeaders['content-range'] = `bytes */${stats.size}`
    return answerWithoutBody(416)
  }
  const { start, end } = part ?? { start: 0, end: stats.size }
  if (part) answerHeaders['content-range'] = `bytes ${start}-${end - 1}/${stats.size}`
  answerHeaders['content-length'] = String(end - start)
  const status = part ? 206 : 200
  if (request.method === 'HEAD') return answerWithoutBody(status)
  const body = end - start > smallFile ? streamPart(handle, start, end) : await readPart(handle, start, end)
  return new Response(body, { status, headers: answerHeaders })
}

type Part = { start: number; end: number }

/** Null: the whole file. So is a range in a form we don't know, and one of a file that has changed since. */
function readRange(request: Request, size: number, tag: string): Part | 'unsatisfiable' | null {
  const range = /^bytes=(\d*)-(\d*)$/.exec(request.headers.get('range') ?? '')
  const condition = request.headers.get('if-range')
  if (!range || (!range[1] && !range[2]) || (condition && condition !== tag)) return null
  const [first, last] = [range[1] ? Number(range[1]) : null, range[2] ? Number(range[2]) : null]
  const start = first ?? Math.max(0, size - (last ?? 0))
  const end = first === null || last === null ? size : Math.min(size, last + 1)
  if (first !== null && last !== null && last < first) return null
  return start < end ? { start, end } : 'unsatisfiable'
}

async function readPart(handle: FileHandle, start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
  try {
    const bytes = new Uint8Array(end - start)
    for (let filled = 0; filled < bytes.length;) filled += await readSome(handle, bytes.subarray(filled), start + filled)
    return bytes
  } finally {
    await handle.close()
  }
}

function streamPart(handle: FileHandle, start: number, end: number): ReadableStream<Uint8Array> {
  let position = start
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      try {
        const chunk = new Uint8Array(Math.min(chunkSize, end - position))
        const read = await readSome(handle, chunk, position)
        position += read
        controller.enqueue(chunk.subarray(0, read))
        if (position < end) return
        controller.close()
      } catch (error) {
        controller.error(error)
      }
      await handle.close()
    },
    cancel: () => handle.close(),
  })
}

async function readSome(handle: FileHandle, into: Uint8Array, position: number): Promise<number> {
  const { bytesRead } = await handle.read(into, 0, into.length, position)
  // The answer has promised its length: it has to break off rather than end early.
  if (bytesRead === 0) throw new Error('The file became shorter while it was read.')
  return bytesRead
}
