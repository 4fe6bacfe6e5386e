import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Kernel } from '../kernel'

export const outputLimits = { lines: 2000, bytes: 50 * 1024 }

/** How long captured output stays on disk for whoever wants to read all of it. */
const keptFor = 7 * 24 * 60 * 60 * 1000

export function outputDirectory(kernel: Kernel): string {
  return join(kernel.dataDirectory, 'output')
}

export async function removeOldOutput(kernel: Kernel): Promise<void> {
  const directory = outputDirectory(kernel)
  for (const name of await readdir(directory).catch(() => [])) {
    const path = join(directory, name)
    const file = await stat(path).catch(() => null)
    if (file && Date.now() - file.mtimeMs > keptFor) await rm(path, { force: true })
  }
}

/** Stores a text too long for the conversation and answers where it lies. */
export async function keepWholeOutput(kernel: Kernel, callID: string, text: string): Promise<string> {
  const directory = outputDirectory(kernel)
  await mkdir(directory, { recursive: true, mode: 0o700 })
  const path = join(directory, `${callID}.txt`)
  await writeFile(path, text, { mode: 0o600 })
  return path
}

/**
 * The part of an output that a model gets to see: whole lines from its start, or from its end where the newest
 * lines matter most. `leftOut` counts the lines that are missing.
 */
export function limitOutput(text: string, keep: 'start' | 'end'): { text: string; leftOut: number } {
  const lines = text.split('\n')
  const ordered = keep === 'start' ? lines : lines.toReversed()
  const kept: string[] = []
  let bytes = 0
  for (const line of ordered) {
    bytes += Buffer.byteLength(line) + 1
    if (kept.length === outputLimits.lines || (bytes > outputLimits.bytes && kept.length > 0)) break
    kept.push(bytes > outputLimits.bytes ? cutLine(line, keep) : line)
  }
  const leftOut = lines.length - kept.length
  return { text: (keep === 'start' ? kept : kept.reverse()).join('\n'), leftOut }
}

/** A single line can be longer than everything that fits. */
function cutLine(line: string, keep: 'start' | 'end'): string {
  const characters = Math.floor(outputLimits.bytes / 4)
  return keep === 'start' ? `${line.slice(0, characters)}...` : `...${line.slice(-characters)}`
}
