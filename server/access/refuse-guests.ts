import { callerOf } from '../http/arrival'
import { HttpFailure } from '../http/failure'

/** The owner lets guests of a tunnel in for some hours. They must not give themselves, or others, more than that. */
export function refuseGuests(request: Request): void {
  const { kind, way } = callerOf(request)
  if (kind === 'session' && way === 'tunnel') throw new HttpFailure(403, 'Guests of a tunnel may not let anybody in.')
}
