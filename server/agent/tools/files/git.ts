import { tryAskGit, tryGit } from '../../../git/run/run-git'
import type { RunResult } from '../../../processes/run-program'

export type GitResult = { code: number; stdout: string; stderr: string }

/**
 * Reads with git in a folder, and starts nothing that the repository names. Rejects only when the signal aborts; without git
 * or without the folder it answers a code above 1.
 */
export function git(cwd: string, args: string[], signal?: AbortSignal): Promise<GitResult> {
  return describe(tryAskGit(cwd, args, { signal }), signal)
}

/** Runs git with paths that may hold patterns. */
export function gitWithPatterns(cwd: string, args: string[], signal?: AbortSignal): Promise<GitResult> {
  return describe(tryAskGit(cwd, args, { signal, variables: { GIT_LITERAL_PATHSPECS: '0' } }), signal)
}

/** For what somebody wants changed in a repository of theirs: its own hooks and filters run. */
export function changeWithGit(cwd: string, args: string[]): Promise<GitResult> {
  return describe(tryGit(cwd, args))
}

async function describe(running: Promise<RunResult>, signal?: AbortSignal): Promise<GitResult> {
  const result = await running.catch((error: Error) => ({ code: 127, output: '', messages: `fatal: ${error.message}` }))
  signal?.throwIfAborted()
  return { code: result.code ?? 127, stdout: result.output, stderr: result.messages }
}
