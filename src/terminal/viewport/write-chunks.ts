import type { TerminalCanvas } from '../canvas/terminal-canvas'
import type { OutputChunk } from './viewport-props'

/** Brings the surface up to date and answers the id of the last chunk it has; null for none. */
export function writeChunks(
  surface: Pick<TerminalCanvas, 'write' | 'resetAndWrite'>,
  chunks: readonly OutputChunk[],
  written: number | null,
): number | null {
  const [first, ...rest] = chunks
  if (!first) {
    if (written !== null) surface.resetAndWrite('')
    return null
  }
  // New ones are at the end, and a long list is searched with every piece of output.
  const known = chunks.findLastIndex(({ id }) => id === written)
  const text = known < 0 ? join(rest, ({ replayData, data }) => replayData ?? data) : join(chunks.slice(known + 1), ({ data }) => data)
  if (known < 0) surface.resetAndWrite(first.replayData ?? first.data, first.size)
  if (text) surface.write(text)
  return chunks.at(-1)?.id ?? null
}

function join(chunks: readonly OutputChunk[], read: (chunk: OutputChunk) => string): string {
  return chunks.map(read).join('')
}
