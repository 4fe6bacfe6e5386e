import { useSessionRetention } from '../sessions/operations/session-retention'

/** Archives or deletes old sessions, where the user wants that. Draws nothing. */
export function OldSessionsCleaner(): null {
  useSessionRetention()
  return null
}
