import { arrivalOf, callerOf } from '../http/arrival'
import { HttpFailure } from '../http/failure'

/** The owner lets guests of a tunnel in for some hours. They must not give anybody more than that, nor shut the owner out. */
export function refuseGuests(request: Request): void {
  const isGuest = arrivalOf(request).way === 'tunnel' && callerOf(request).kind === 'session'
  if (isGuest) throw new HttpFailure(403, 'Guests of a tunnel may not change who gets in.', { code: 'guest-refused' })
}
