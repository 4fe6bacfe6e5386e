import type { MergeResult } from '../../contract/git-history'
import { translateNow } from '../../i18n/translate-now'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { changeStash, createStash } from '../stashes/stashes-api'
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
  let stash: string | null = null
  try {
    stash = await createStash(directory, translateNow('gitView.stash.message', { name }))
    const result = await begin()
    // They would come back on top of files in conflict.
    if (result.conflict) toast.info(translateNow('gitView.stash.kept'), { duration: Infinity })
    else await restore(directory, stash)
    return tellResult(directory, result)
  } catch (error) {
    await restore(directory, stash)
    return tellFailure('gitView.branch.updateFailed', error)
  }
}

/** Only what was stashed for this: other stashes are the user's. */
async function restore(directory: string, stash: string | null): Promise<void> {
  if (stash) await changeStash(directory, 'pop', stash).catch((error) => tellFailure('gitView.stash.restoreFailed', error))
}

function tellResult(directory: string, { conflict, isUnchanged }: MergeResult): boolean {
  if (conflict) openConflicts(directory)
  if (isUnchanged) toast.info(translateNow('gitView.operation.unchanged'))
  return !isUnchanged
}

function tellFailure(key: 'gitView.branch.updateFailed' | 'gitView.stash.restoreFailed', error: unknown): false {
  toast.error(translateNow(key), { description: error instanceof Error ? error.message : undefined })
  return false
}
