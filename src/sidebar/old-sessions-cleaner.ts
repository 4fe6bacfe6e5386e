import { useSessionRetention } from '../sessions/operations/session-retention'

/** Archives or deletes old sessions, where the user wants that. Draws nothing. */
export function OldSessionsCleaner({ enabled }: { enabled: boolean }): null {
  useSessionRetention({ enabled })
  return null
}
