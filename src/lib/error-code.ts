/** Errors that the user is told of in other words than their own, which anybody may change. */
export type ErrorCode =
  | 'server-changed'
  | 'folder-unknown'
  | 'folder-gone'
  | 'unusable-answer'
  | 'agent-stopped'
  | 'provider-gone'
  | 'agent-silent'
  | 'session-not-created'
  | 'taken-elsewhere'
  | 'stopped'

export function withCode<Failure extends Error>(error: Failure, code: ErrorCode): Failure {
  return Object.assign(error, { code })
}

/** Whether the error has the code, or one that led to it. */
export function hasErrorCode(error: unknown, code: ErrorCode): boolean {
  if (!(error instanceof Error)) return false
  return ('code' in error && error.code === code) || hasErrorCode(error.cause, code)
}
