/** A time that the server tells, as the clock of this device shows it: the two may be hours apart. `now`: what the server's clock said. */
export function byOwnClock(time: number | string, now: number): number {
  return new Date(time).getTime() + Date.now() - now
}
