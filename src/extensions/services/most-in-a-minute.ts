import { ExtensionHostError } from '../frames/frame-messages'

const minute = 60_000

/** Refuses what an extension does more often than people could follow. `what`: such as "start 20 sessions". */
export function mostInAMinute(most: number, what: string): (guestId: string) => void {
  const last = new Map<string, readonly number[]>()
  return (guestId) => {
    const recent = (last.get(guestId) ?? []).filter((at) => at > Date.now() - minute)
    if (recent.length >= most) throw new ExtensionHostError('HOST_REJECTED', `An extension can ${what} a minute at most.`)
    last.set(guestId, [...recent, Date.now()])
  }
}
