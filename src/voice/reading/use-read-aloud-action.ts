/*
 * Offers the menu entry that reads an assistant's answer aloud or stops it, with its look taken
 * from whether the reading store holds this message's id as key.
 */
import { useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageRecord } from '../../runtime/opencode/records'
import { useAppSurface } from '../../sessions/chat-scope'
import type { MessageAction } from '../../shell/chat/message-actions'
import { useReadingStore } from './reading-store'
import { toggleReading } from './toggle-reading'

/** While the answer is read, the button that stops it stands outside the menu. */
export function useReadAloudAction(info: MessageRecord, text: string): MessageAction | null {
  const { t } = useI18n()
  const hasButton = useConfigStore((state) => state.showMessageTTSButtons)
  const isReading = useReadingStore(({ reading }) => reading?.key === info.id)
  const isSmallWindow = useAppSurface() === 'mini-chat'
  // This stands below the hooks because React needs them called in the same order at each render.
  // Messages of the user, empty texts and the small window get no entry.
  if (info.role !== 'assistant' || !text || isSmallWindow) return null
  return {
    id: 'tts',
    label: t(isReading ? 'chat.messageBody.tts.stopSpeaking' : 'chat.messageBody.tts.readAloud'),
    icon: isReading ? 'stop-circle' : 'volume-up',
    pressed: isReading,
    onPointerRow: hasButton || isReading,
    onSelect: () => toggleReading(info.id, { text, message: info }),
  }
}
