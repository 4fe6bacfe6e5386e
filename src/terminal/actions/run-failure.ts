/** What a command ends with that somebody has interrupted. */
const interrupted = 130

export function hasRunFailed(exitCode: number | null): exitCode is number {
  return exitCode !== null && exitCode !== 0 && exitCode !== interrupted
}
