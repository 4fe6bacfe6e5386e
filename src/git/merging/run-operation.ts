import type { MergeResult } from '../../contract/git-history'
import { translateNow } from '../../i18n/translate-now'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ConfirmDialogOptions } from '../../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { isRepositoryShown } from '../state/git-state'
import { openConflicts } from './conflicts-store'

/**
 * Runs a merge, rebase, cherry-pick or revert, and tells the user how it went. Where changes are in the way it offers to stash
 * them meanwhile. `name` says in the stash what it was made for. `question` comes before it. Answers whether something happened.
 */
export async function runOperation(
  directory: string,
  name: string,
  begin: (stash?: string) => Promise<MergeResult>,
  question?: ConfirmDialogOptions,
): Promise<boolean> {
  const runtime = captureRuntime()
  if (!(await askBesideSessions(directory, question)) || !runtime.isCurrent()) return false
  try {
    const result = await begin()
    return runtime.isCurrent() && tellResult(directory, name, result)
  } catch (error) {
    const isDirty = error instanceof ServerCallError && error.code === 'uncommitted-changes'
    if (!isDirty) return tellFailure(error)
  }
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.stash.title'),
    message: translateNow('gitView.stash.description'),
    action: translateNow('gitView.stash.confirmButton'),
  })
  if (!isMeant || !runtime.isCurrent()) return false
  try {
    const result = await begin(translateNow('gitView.stash.message', { name }))
    if (!runtime.isCurrent()) return false
    if (result.conflict) toast.info(translateNow('gitView.stash.kept'))
    if (result.restoreFailure) toast.error(translateNow('gitView.stash.restoreFailed'), { description: result.restoreFailure })
    return tellResult(directory, name, result)
  } catch (error) {
    return tellFailure(error)
  }
}

function tellResult(directory: string, name: string, { conflict, isUnchanged }: MergeResult): boolean {
  if (conflict) openConflicts(directory, { isNew: true })
  // Whoever has gone elsewhere meanwhile would see nothing of it.
  if (conflict && !isRepositoryShown(directory)) toast.warning(translateNow('gitView.conflict.detectedTitle', { operation: name }))
  if (isUnchanged) toast.info(translateNow('gitView.operation.unchanged'))
  return !isUnchanged
}

function tellFailure(error: unknown): false {
  toast.failure(translateNow('gitView.branch.updateFailed'), error)
  return false
}
