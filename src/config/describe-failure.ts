import { OpenCodeApiError } from '../runtime/opencode/errors'

/** The text for the user: of OpenCode's errors only what went wrong, without the name of the call. */
export function describeFailure(error: unknown, otherwise = String(error)): string {
  if (error instanceof OpenCodeApiError && error.detail) return error.detail
  return (error instanceof Error && error.message) || otherwise
}
