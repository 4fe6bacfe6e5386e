import type { MergeResult } from '../../contract/git-history'
import { translateNow } from '../../i18n/translate-now'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ConfirmDialogOptions } from '../../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { isGitViewShown } from '../network/run-transfer'
import { nameElsewhere } from '../state/name-elsewhere'
import { createStash } from '../stashes/stashes-api'
import { tellRestoreFailure } from '../stashes/tell-restore-failure'
import { openConflicts } from './conflicts-store'

/**
 * Runs a merge, rebase, cherry-pick or revert, and tells the user how it went. Where changes are in the way it offers to stash
 * them meanwhile. `name` says in the stash what it was made for. `question` comes before it. Answers whether something happened.
 * `tellFailure`: for views that have a place for the reason. `tellSuccess` comes before what went wrong with the changes that were
 * put away: of several messages the last one is on top.
 */
export async function runOperation(
  directory: string,
  name: string,
  begin: (stash?: string) => Promise<MergeResult>,
  question?: ConfirmDialogOptions,
  tellFailure = (error: unknown): void => void toast.failure(translateNow('gitView.branch.updateFailed'), error),
  tellSuccess?: () => void,
): Promise<boolean> {
  const runtime = captureRuntime()
  if (!(await askBesideSessions(directory, question)) || !runtime.isCurrent()) return false
  const beginSeen = (stash?: string) => actSeen(directory, () => begin(stash))
  try {
    const result = await beginSeen()
    return runtime.isCurrent() && tellResult(directory, name, result, tellSuccess)
  } catch (error) {
    const isDirty = error instanceof ServerCallError && error.code === 'uncommitted-changes'
    if (!isDirty) {
      tellFailure(error)
      return false
    }
  }
  let comesBack = true
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.stash.title'),
    message: translateNow('gitView.stash.description'),
    action: translateNow('gitView.stash.confirmButton'),
    option: { label: translateNow('gitView.stash.comesBack'), isOn: comesBack, choose: (isOn) => (comesBack = isOn) },
  })
  if (!isMeant || !runtime.isCurrent()) return false
  let isPutAway = false
  try {
    const stash = translateNow('gitView.stash.message', { name })
    if (!comesBack) isPutAway = (await createStash(directory, stash)) !== null
    const result = await beginSeen(comesBack ? stash : undefined)
    if (!runtime.isCurrent()) return false
    if (result.conflict && comesBack) toast.info(translateNow('gitView.stash.kept'))
    return tellResult(directory, name, result, tellSuccess)
  } catch (error) {
    tellFailure(error)
    // Nothing has happened, and yet they are gone from the files.
    if (isPutAway && runtime.isCurrent()) toast.warning(translateNow('gitView.stash.waiting'))
    return false
  }
}

/**
 * Where a stranger's commits, or the files that were left out of them, would start something, it is done once the user allows that.
 * Both may be so: only a checkout with all of its files is asked what the commits would bring.
 */
export async function actSeen<Result>(directory: string, act: () => Promise<Result>): Promise<Result> {
  const runtime = captureRuntime()
  for (let questions = 0; ; questions += 1) {
    try {
      return await act()
    } catch (error) {
      const isUnseen = error instanceof ServerCallError && (error.code === 'programs-unseen' || error.code === 'programs-withheld')
      const isAllowed = isUnseen && questions < 2 && (await (await import('../worktrees/withheld-parts')).askToAllow(directory))
      if (!isAllowed || !runtime.isCurrent()) throw error
    }
  }
}

function tellResult(directory: string, name: string, result: MergeResult, tellSuccess?: () => void): boolean {
  const { conflict, isUnchanged } = result
  if (conflict) openConflicts(directory, { isNew: true })
  // Whoever has gone elsewhere meanwhile would see nothing of it.
  if (conflict && !isGitViewShown(directory)) {
    toast.warning(nameElsewhere(directory, translateNow('gitView.conflict.detectedTitle', { operation: name })))
  }
  if (isUnchanged) toast.info(translateNow('gitView.operation.unchanged'))
  else if (!conflict) tellSuccess?.()
  tellRestoreFailure(result)
  return !isUnchanged
}
