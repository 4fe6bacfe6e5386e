/*
 * Gives a message an action that hands its text and session to the save dialog.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { UseMessageAction } from '../../shell/chat/message-actions'
import { saveAsPlan } from './save-plan-dialog'

/** Keeps an answer as a plan of the project. */
export const useSavePlanAction: UseMessageAction = (message, text) => {
  const { t } = useI18n()
  // Without a completion time the answer is still being written, and its text isn't whole.
  if (message.role !== 'assistant' || !text || message.time.completed === undefined) return null
  return { id: 'save-plan', label: t('saveProjectPlanDialog.action'), icon: 'survey', onSelect: () => saveAsPlan(text, message.sessionID) }
}
