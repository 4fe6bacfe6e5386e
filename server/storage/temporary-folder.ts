import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import { TraceKind } from './traces'

const folders = new TraceKind('folder', z.object({ path: z.string() }), ({ data }) => removeTemporaryFolder(data.path))

/** For files that other programs read or write. Nobody else on this machine sees into it. */
export async function makeTemporaryFolder(): Promise<string> {
  const path = join(tmpdir(), `morvalen-${randomUUID()}`)
  await folders.note({ path })
  await mkdir(path, { mode: 0o700 })
  return path
}

export async function removeTemporaryFolder(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 5 })
  await Promise.all([...folders.all].filter(({ data }) => data.path === path).map((trace) => trace.strike()))
}
