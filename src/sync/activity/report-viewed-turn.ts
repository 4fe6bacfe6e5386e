import { opencodeClient } from '../../runtime/opencode/client'

/** Tells OpenCode that the user has seen this end of a turn, so that other devices need not point it out. */
export function reportViewedTurn({ directory, session: sessionID, time }: { directory: string; session: string; time: number }): void {
  // Whoever does not hear of it only shows a mark too many.
  void opencodeClient
    .clientFor(directory)
    .session.view({ sessionID, idle: Math.trunc(time) })
    .catch(() => {})
}
