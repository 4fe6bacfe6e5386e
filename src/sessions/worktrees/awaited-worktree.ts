import { z } from 'zod'
import type { PullCheckout } from '../../contract/git-worktrees'
import { isRecord } from '../../lib/is-record'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readText, removeText, writeText } from '../../runtime/browser-storage'
import { pendingWorktreeRequests } from './pending-worktree-requests'

// The worktree that is being made for the open draft. The tab remembers it by server: after a reload, or a look at another
// server, the draft waits for the same one.

export type WorktreeWish = {
  /** A new branch, unless it says "existing". */
  mode?: 'new' | 'existing'
  /** For the worktree and a new branch, where they have no name of their own. */
  preferredName?: string
  worktreeName?: string
  branchName?: string
  /** A local branch, or `remotes/<remote>/<branch>`. */
  existingBranch?: string
  startRef?: string
  /** The branch that is meant where that is a commit. */
  createdFrom?: string
  /** In place of a branch. */
  pull?: PullCheckout
}

const awaitedSchema = z.object({
  requestId: z.string(),
  projectId: z.string(),
  /** Where the draft goes back to when the worktree can't be made. */
  formerDirectory: z.string(),
  wish: z.custom<WorktreeWish>(isRecord),
  at: z.number(),
})
export type AwaitedWorktree = z.output<typeof awaitedSchema>

const storageKey = () => `mv.sessions.awaitedWorktree:${getRuntimeKey()}`
/** A note that is older was left by a page that went away for good. */
const longestWait = 2 * 60_000

let goOn: ((awaited: AwaitedWorktree) => void) | null = null

/** The room that makes worktrees goes on with one that a draft waits for again. */
export function onWorktreeAwaitedAgain(listener: (awaited: AwaitedWorktree) => void): void {
  goOn = listener
}

export function noteAwaitedWorktree(asked: Pick<AwaitedWorktree, 'projectId' | 'formerDirectory' | 'wish'>): AwaitedWorktree {
  const awaited = { ...asked, requestId: pendingWorktreeRequests.create(), at: Date.now() }
  rememberAwaitedWorktree(awaited)
  return awaited
}

export function rememberAwaitedWorktree(awaited: AwaitedWorktree): void {
  writeText(storageKey(), JSON.stringify(awaited), 'sessionStorage')
}

export function forgetAwaitedWorktree(requestId: string): void {
  if (readNote()?.requestId === requestId) removeText(storageKey(), 'sessionStorage')
}

/** For the first draft of a page that was reloaded, or for one that is known to wait for `requestId`. */
export function awaitWorktreeAgain(requestId?: string): AwaitedWorktree | null {
  const awaited = readNote()
  if (!goOn || !awaited) return null
  if (requestId ? awaited.requestId !== requestId : Date.now() - awaited.at > longestWait) return null
  pendingWorktreeRequests.create(awaited.requestId)
  goOn(awaited)
  return awaited
}

function readNote(): AwaitedWorktree | null {
  try {
    return awaitedSchema.parse(JSON.parse(readText(storageKey(), 'sessionStorage') ?? ''))
  } catch {
    return null
  }
}
