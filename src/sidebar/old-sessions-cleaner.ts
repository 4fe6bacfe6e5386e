// Knows where something is half written, and the first chat may still be loading.
import '../chat/composer/content/composer-content'
import { useSessionRetention } from '../sessions/operations/session-retention'

/** Archives or deletes old sessions, where the user wants that. Draws nothing. */
export function OldSessionsCleaner(): null {
  useSessionRetention()
  return null
}
