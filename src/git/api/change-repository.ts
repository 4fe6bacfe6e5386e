import type { z } from 'zod'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'

type Change = {
  method?: 'POST' | 'PUT' | 'DELETE'
  directory: string
  body?: unknown
  /** The message when the server gives none. */
  failure: string
}

const listeners = new Set<(directory: string) => void>()

/** Told when a change of a repository has ended, well or not: what was read before it is outdated. */
export function onGitMutation(listener: (directory: string) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/**
 * Every call that changes a repository goes through here: `path` lies below /api/git. The store then reads the state again by
 * itself, also after a failure, which may have changed a part.
 */
export async function changeRepository<Schema extends z.ZodType>(path: string, schema: Schema, change: Change): Promise<z.output<Schema>> {
  const runtime = captureRuntime()
  try {
    return await callServer(`/api/git/${path}`, schema, { method: 'POST', ...change })
  } finally {
    if (runtime.isCurrent()) for (const listener of [...listeners]) listener(change.directory)
  }
}
