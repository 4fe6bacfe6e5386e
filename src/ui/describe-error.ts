type ErrorReport = { unknownError: string; componentStackLabel: string; componentStack?: string | null }

/** An error as text for a report: what it says, where it arose and, when known, in which component. */
export function describeError(error: unknown, { unknownError, componentStackLabel, componentStack }: ErrorReport): string {
  const blocks = [error == null ? unknownError : String(error)]
  if (error instanceof Error && error.stack) blocks.push(`Stack:\n${error.stack}`)
  if (componentStack) blocks.push(`${componentStackLabel}${componentStack}`)
  return blocks.join('\n\n')
}
