import type { Translate } from '../../../i18n/translate'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { forkFromMessage } from '../../sending/fork'
import { showActionFailure } from '../../sending/send-failure'
import { revertSessionToMessage } from '../../sending/undo-redo'
import type { MessageAction } from './message-action'

// The two ways back to the time before a message: in this session, or in a copy of it.

export function revertAction({ sessionID, id }: MessageRecord, t: Translate): MessageAction {
  const report = (error: unknown) => showActionFailure('chat.messageBody.toast.revertFailed', error)
  return {
    id: 'revert',
    label: t('chat.messageBody.actions.revert'),
    ariaLabel: t('chat.messageBody.actions.revertAria'),
    icon: 'arrow-go-back',
    onPointerRow: true,
    onSelect: () => void revertSessionToMessage(sessionID, id).catch(report),
  }
}

export function forkAction({ sessionID, id }: MessageRecord, t: Translate): MessageAction {
  return {
    id: 'fork',
    label: t('chat.messageBody.actions.fork'),
    ariaLabel: t('chat.messageBody.actions.forkAria'),
    icon: 'git-branch',
    onPointerRow: true,
    onSelect: () => void forkFromMessage(sessionID, id),
  }
}
