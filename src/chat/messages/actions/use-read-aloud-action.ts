/*
 * Builds the action that reads an answer aloud or stops the reading. The reading store holds what
 * is being read under a key, and this action uses the message id as that key, both to start and to
 * recognise its own reading.
 */
import { useConfigStore } from '../../../config/config-store'
import { useI18n } from '../../../i18n/i18n-provider'
import type { AssistantMessage } from '../../../runtime/opencode/records'
import { useReadingStore } from '../../../voice/reading/reading-store'
import { toggleReading } from '../../../voice/reading/toggle-reading'
import type { MessageAction } from './message-action'

/** While the answer is read, the button that stops it stands outside the menu. */
export function useReadAloudAction(info: AssistantMessage, text: string): MessageAction {
  const { t } = useI18n()
  const hasButton = useConfigStore((state) => state.showMessageTTSButtons)
  // With nothing being read, `reading?.key` is undefined and matches no id, so the action offers
  // to start.
  const isReading = useReadingStore(({ reading }) => reading?.key === info.id)
  return {
    id: 'tts',
    label: t(isReading ? 'chat.messageBody.tts.stopSpeaking' : 'chat.messageBody.tts.readAloud'),
    icon: isReading ? 'stop-circle' : 'volume-up',
    pressed: isReading,
    onPointerRow: hasButton || isReading,
    // One handler serves both directions, so the id passed here must stay the one compared above.
    onSelect: () => toggleReading(info.id, { text, message: info }),
  }
}
