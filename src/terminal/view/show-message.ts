import type { TerminalMessage } from '../../contract/terminal'
import type { TerminalScreen } from '../viewport/viewport-props'

/**
 * Brings what a terminal tells to the screen; null: nobody sees it, and it rests. `shown` is the last message that the screen has,
 * null when something is missing there. Answers the same for the next one.
 */
export function showMessage(
  message: TerminalMessage,
  screen: Pick<TerminalScreen, 'write' | 'resetAndWrite'> | null,
  shown: number | null,
): number | null {
  // The same state again: it was only out of sight, or somebody else has asked.
  if (!('q' in message) || (shown !== null && message.q <= shown)) return shown
  // Straight to the screen: a program may print a thousand pieces in a second.
  if (message.t === 'snapshot') screen?.resetAndWrite(message.history, message)
  // The whole state is on its way, and has this, too.
  else if (shown === null) return null
  else if (message.t === 'output') screen?.write(message.d)
  return screen && message.q
}
