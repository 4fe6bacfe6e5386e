import type { MergeResult } from '../../contract/git-history'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { changeStash, createStash } from '../stashes/stashes-api'
import { useGitStore } from '../state/git-store'
import { openConflicts } from './conflicts-store'

/**
 * Runs a merge, rebase, cherry-pick or revert, and tells the user how it went. Where changes are in the way it offers to stash
 * them meanwhile. `name` says in the stash what it was made for. Answers whether something happened.
 */
export async function runOperation(directory: string, name: string, begin: () => Promise<MergeResult>): Promise<boolean> {
  const runtime = captureRuntime()
  if (!(await askBesideSessions(directory)) || !runtime.isCurrent()) return false
  try {
    return tellResult(directory, await begin())
  } catch (error) {
    const isDirty = error instanceof ServerCallError && error.code === 'uncommitted-changes'
    if (!isDirty) return tellFailure('gitView.branch.updateFailed', error)
  }
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.stash.title'),
    message: translateNow('gitView.stash.description'),
    action: translateNow('gitView.stash.confirmButton'),
  })
  if (!isMeant || !runtime.isCurrent()) return false
  return runOverStash(directory, name, begin)
}

async function runOverStash(directory: string, name: string, begin: () => Promise<MergeResult>): Promise<boolean> {
  const runtime = captureRuntime()
  let stash: string | null = null
  try {
    stash = await createStash(directory, translateNow('gitView.stash.message', { name }))
    runtime.assertCurrent()
    const result = await begin()
    // They would come back on top of files in conflict.
    if (result.conflict) offerLater(directory, stash)
    else await restore(directory, stash)
    return tellResult(directory, result)
  } catch (error) {
    // On the server that the window has left they stay in the stash.
    if (!runtime.isCurrent()) return false
    await restore(directory, stash)
    return tellFailure('gitView.branch.updateFailed', error)
  }
}

/** Only what was stashed for this: other stashes are the user's. */
async function restore(directory: string, stash: string | null): Promise<void> {
  if (stash) await changeStash(directory, 'pop', stash).catch((error) => tellFailure('gitView.stash.restoreFailed', error))
}

/** Once the conflicts are resolved, or the operation was given up. */
function offerLater(directory: string, stash: string | null): void {
  toast.info(translateNow('gitView.stash.kept'))
  const runtime = captureRuntime()
  let hasBegun = false
  const stop = useGitStore.subscribe(({ directories }) => {
    if (!runtime.isCurrent()) return stop()
    const status = directories.get(normalizePath(directory))?.status
    if (status?.attentionReason) hasBegun = true
    if (!hasBegun || !status || status.attentionReason) return
    stop()
    const action = { label: translateNow('gitView.stash.bringBack'), onClick: () => void restore(directory, stash) }
    toast.info(translateNow('gitView.stash.waiting'), { duration: Infinity, action })
  })
}

function tellResult(directory: string, { conflict, isUnchanged }: MergeResult): boolean {
  if (conflict) openConflicts(directory)
  if (isUnchanged) toast.info(translateNow('gitView.operation.unchanged'))
  return !isUnchanged
}

function tellFailure(key: 'gitView.branch.updateFailed' | 'gitView.stash.restoreFailed', error: unknown): false {
  toast.failure(translateNow(key), error)
  return false
}
