import { isEndlessDrawing } from '../../src/lib/endless-drawing'
import type { OpenFile } from './serve-file'

/** In bytes. Nobody draws more, and to look through it would hold up everybody else. */
const largestDrawing = 16 * 1024 * 1024

/** Whether an SVG would stop the window that shows it. */
export function isHarmfulDrawing(bytes: Buffer): boolean {
  // With these it is written in an encoding that can't be looked through here.
  return bytes.length > largestDrawing || bytes.includes(0) || isEndlessDrawing(bytes.toString('utf8'))
}

export async function holdsHarmfulDrawing({ handle, stats }: OpenFile): Promise<boolean> {
  if (stats.size > largestDrawing) return true
  const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(stats.size), position: 0 })
  return isHarmfulDrawing(buffer.subarray(0, bytesRead))
}
