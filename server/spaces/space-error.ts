import type { SpaceFailure } from '../../src/contract/spaces'
import { HttpFailure } from '../http/failure'

const statuses: Record<string, number> = { space_not_found: 404, place_not_found: 404, domain_invalid: 400, invalid_branch_name: 400 }

/** A refusal or failure with a code that the window has words for. `details` are what these words need. */
export class SpaceError extends HttpFailure {
  constructor(
    readonly code: string,
    message: string,
    readonly details?: Record<string, unknown>,
  ) {
    super(statuses[code] ?? 409, message, { code, message, ...(details && { details }) })
  }
}

/** Of whatever has gone wrong, as an entry of the list names it. */
export function describeFailure(error: unknown, code: string): SpaceFailure {
  const own = error instanceof SpaceError && error.code !== 'engine_failed' ? error.code : code
  const message = error instanceof Error ? error.message : String(error)
  // Programs can only say it in words.
  const isFull =
    /^(ENOSPC|EDQUOT)$/.test((error as NodeJS.ErrnoException | null)?.code ?? '') ||
    /no space left on device|disk quota exceeded/i.test(message)
  return { code: isFull ? 'disk_full' : own, message }
}

/** The same failure, to be thrown. */
export function failAs(error: unknown, code: string): SpaceError {
  const failure = describeFailure(error, code)
  return new SpaceError(failure.code, failure.message, error instanceof SpaceError ? error.details : undefined)
}
