import type { z } from 'zod'
import { gitSuccessSchema } from '../../contract/git'
import type { GitAuthor } from '../../contract/git-changes'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { changingWindow } from '../../runtime/changing-window'
import { captureRuntime } from '../../runtime/runtime-guard'
import { createQuestion } from '../../ui/dialogs/question'

type Change = {
  method?: 'POST' | 'PUT' | 'DELETE'
  directory: string
  body?: unknown
  /** The message when the server gives none. */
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
    return await commitByName(change.directory, () =>
      callServer(`/api/git/${path}`, schema, { method: 'POST', query: { changedBy: changingWindow }, ...change }),
    )
  } finally {
    if (runtime.isCurrent()) for (const listener of [...listeners]) listener(change.directory)
  }
}

/** What git refuses for want of a name goes on once it has one. */
export async function commitByName<Answer>(directory: string, call: () => Promise<Answer>): Promise<Answer> {
  const runtime = captureRuntime()
  return call().catch(async (error: unknown) => {
    const isNameless = error instanceof ServerCallError && error.code === 'no-identity'
    if (!isNameless || !(await askForAuthor(directory)) || !runtime.isCurrent()) throw error
    return call()
  })
}

/** Null: the user would rather not say. `AuthorDialog` shows it. */
export const authorQuestion = createQuestion<object, GitAuthor | null>(null)

/** Who commits in all repositories of the server's machine that name nobody themselves. Answers whether git knows it now. */
export async function askForAuthor(directory: string): Promise<boolean> {
  const author = await authorQuestion.ask({})
  if (!author) return false
  await changeRepository('author', gitSuccessSchema, { method: 'PUT', directory, body: author })
  return true
}
