/*
 * Names the two sides of a conflict for the user and resolves a file in favour of one of them. The
 * names come from the git status alone, so the same side reads differently in a merge, a rebase, a
 * pick or a restored stash. Choosing first tries without overwriting, and asks only if the server
 * refuses because of edits.
 */
import type { ChangedFile, ConflictSide, GitStatus } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import { toast } from '../../ui/toast'
import { chooseConflictSide, getChangesState } from '../api/changes-api'
import { useGitStore } from '../state/git-store'

/** As the user knows them. In a rebase their own commits are what comes in. */
export function nameSide(status: GitStatus, side: ConflictSide): string {
  const { current, attentionReason, mergeInProgress, rebaseInProgress } = status
  if (attentionReason === 'rebase') {
    // With headName "feature" the incoming side reads "feature". The current side, or a rebase
    // without a head name, gets a general wording.
    return side === 'incoming' && rebaseInProgress?.headName ? rebaseInProgress.headName : translateNow(`gitView.side.rebase.${side}`)
  }
  if (side === 'current') return current
  if (attentionReason === 'cherry-pick' || attentionReason === 'revert') return translateNow(`gitView.side.${attentionReason}`)
  // Reached only when no rebase, pick, revert or merge explains the conflict.
  if (!mergeInProgress) return translateNow('gitView.side.stash')
  // Somebody who pulls in a terminal merges a branch of the same name.
  return mergeInProgress.head === current ? translateNow('gitView.side.remote') : mergeInProgress.head
}

export function useSideName(directory: string, side: ConflictSide | undefined): string {
  // Selects a finished string, so a new status with the same name draws nothing anew.
  return useGitStore((state) => {
    const status = state.directories.get(normalizePath(directory))?.status
    return status && side ? nameSide(status, side) : ''
  })
}

/** Resolves a conflict for one side. Who has begun to resolve it by hand is asked first. */
export async function chooseSide(directory: string, { path }: Pick<ChangedFile, 'path'>, side: ConflictSide): Promise<void> {
  try {
    await chooseConflictSide(directory, { path, side }).catch(async (error) => {
      // Only this refusal becomes a question; other errors go on to the toast.
      if (!(error instanceof ServerCallError) || error.code !== 'uncommitted-changes') throw error
      const question = {
        title: translateNow('gitView.side.editedTitle'),
        message: translateNow('gitView.side.editedMessage', { path }),
        action: translateNow('gitView.side.editedConfirm'),
        destructive: true,
      }
      await askBeforeLoss({
        describe: () => question,
        readState: () => getChangesState(directory, [path]),
        // The state that was read goes along with the overwrite.
        act: (state) => chooseConflictSide(directory, { path, side, overwrite: true, state }),
      })
    })
  } catch (error) {
    toast.failure(translateNow('gitView.side.failed'), error)
  }
}
