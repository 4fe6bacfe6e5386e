import { useContext } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { useAppSurface } from '../../../sessions/chat-scope'
import { forkFromMessage } from '../../sending/fork'
import { showActionFailure } from '../../sending/action-failure'
import { revertSessionToMessage } from '../../sending/undo-redo'
import { CanRevertContext } from './can-revert'
import { useSlowAction } from './use-slow-action'
import type { MessageAction } from '../../../shell/chat/message-actions'

/** Answers whether it did; a failure is told to the user. */
export async function revertToMessageAndReport(sessionId: string, messageId: string): Promise<boolean> {
  try {
    return await revertSessionToMessage(sessionId, messageId)
  } catch (error) {
    showActionFailure('chat.messageBody.toast.revertFailed', error)
    return false
  }
}

/** The ways back to the time before a message that this chat has: in a copy of the session, and in the session itself. */
export function useBranchActions({ sessionID, id }: MessageRecord): MessageAction[] {
  const { t } = useI18n()
  const canFork = useAppSurface() !== 'mini-chat'
  const canRevert = useContext(CanRevertContext)
  const fork: MessageAction = {
    id: 'fork',
    label: t('chat.messageBody.actions.fork'),
    ariaLabel: t('chat.messageBody.actions.forkAria'),
    icon: 'git-branch',
    onPointerRow: true,
    ...useSlowAction(() => forkFromMessage(sessionID, id)),
  }
  const revert: MessageAction = {
    id: 'revert',
    label: t('chat.messageBody.actions.revert'),
    ariaLabel: t('chat.messageBody.actions.revertAria'),
    hint: t('chat.messageBody.actions.revertHint'),
    icon: 'arrow-go-back',
    onPointerRow: true,
    ...useSlowAction(() => revertToMessageAndReport(sessionID, id)),
  }
  return [canFork && fork, canRevert && revert].filter((action) => action !== false)
}
