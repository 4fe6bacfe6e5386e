import type { GitStatus } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { askBesideSessions } from '../ask-beside-sessions'
import { abortOperation } from './merging-api'

/** What was resolved is kept nowhere else. */
export async function askAndAbort(directory: string, operation: NonNullable<GitStatus['attentionReason']>): Promise<void> {
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.operation.abortTitle'),
    message: translateNow('gitView.operation.abortMessage'),
    action: translateNow('gitView.operation.abort'),
    destructive: true,
  })
  if (isMeant && (await askBesideSessions(directory))) await abortOperation(directory, operation)
}
