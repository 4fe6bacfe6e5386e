import type { GitStatus } from '../../contract/git'
import type { ConflictDetails } from '../../contract/git-history'
import { translateNow } from '../../i18n/translate-now'
import { isSameContent } from '../../sync/same-content'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import { getChangesState } from '../api/changes-api'
import { askBesideSessions } from '../ask-beside-sessions'
import { useGitStore } from '../state/git-store'
import { describeOperation } from './describe-operation'
import { abortOperation, getConflictDetails } from './merging-api'

/**
 * What was resolved is kept nowhere else, so the user is asked first. `begun`: the conflicts as they were when it had just stopped on
 * them. While they still are so, nothing can be lost.
 */
export async function askAndAbort(
  directory: string,
  operation: NonNullable<GitStatus['attentionReason']>,
  begun?: ConflictDetails,
): Promise<void> {
  if (begun && isWhole(begun) && isSameContent(begun, await getConflictDetails(directory))) {
    if (await askBesideSessions(directory)) await abortOperation(directory, operation)
    return
  }
  const status = useGitStore.getState().directories.get(directory)?.status
  const question = {
    title: translateNow(`gitView.operation.abortTitle.${operation}`),
    message: [status && describeOperation(status), translateNow('gitView.operation.abortMessage')].filter(Boolean).join(' '),
    action: translateNow('gitView.operation.abort'),
    destructive: true,
  }
  await askBeforeLoss({
    describe: () => question,
    readState: () => getChangesState(directory),
    act: (state) => abortOperation(directory, operation, state),
    ask: (asked) => askBesideSessions(directory, asked),
  })
}

/** Of many or long files the details hold only the beginning. */
function isWhole({ unmergedFiles, diff }: ConflictDetails): boolean {
  return unmergedFiles.length <= 100 && !diff.endsWith('[diff truncated]')
}
