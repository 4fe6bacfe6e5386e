/*
 * Judges how a run ended: a signal or a nonzero exit code is a failure, unless it was stopped.
 */
import type { TerminalEnd } from '../../contract/terminal'

export function hasRunFailed({ exitCode, signal, isStopped }: TerminalEnd): boolean {
  return !isStopped && (signal !== null || (exitCode !== null && exitCode !== 0))
}
