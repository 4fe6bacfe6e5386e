import { formatMessageTime } from '../../i18n/message-time'
import { useUIStore } from '../../shell/ui-store'
import { useToday } from '../../ui/use-ticker'

/** As it is called today: the window may stay open for days. */
export function useMessageTime(timestamp: number): string {
  useToday()
  const timeFormat = useUIStore((state) => state.timeFormatPreference)
  return timestamp > 0 ? formatMessageTime(timestamp, timeFormat) : ''
}
