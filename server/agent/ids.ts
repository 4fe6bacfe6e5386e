import { randomBytes } from 'node:crypto'

const letters = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const clockMask = (1n << 48n) - 1n
let lastStamp = 0n

/** An id that sorts after every id made before it, also within one millisecond and when the clock is set back. */
export function ascendingId(prefix: 'evt' | 'msg' | 'frm' | 'per' | 'psv' | 'sh'): string {
  return `${prefix}_${clockPart(nextStamp())}${randomPart()}`
}

/** Session ids sort the other way round: the newest comes first. */
export function newSessionId(): string {
  return `ses_${clockPart(~nextStamp())}${randomPart()}`
}

/** The message that an event brings into the transcript carries the event's id under another prefix. */
export function messageIdOfEvent(eventId: string): string {
  return eventId.replace(/^evt_/, 'msg_')
}

const longestLead = BigInt(24 * 60 * 60_000) * 0x1000n

/**
 * Notes an id that a caller made with a clock of its own. Lists of messages are sorted by id, so what answers a prompt
 * has to sort behind it even when that clock is ahead of this one.
 */
export function observeId(id: string): void {
  const clock = /^[a-z]+_([0-9a-f]{12})/.exec(id)?.[1]
  if (!clock) return
  const now = BigInt(Date.now()) * 0x1000n
  const lead = (BigInt(`0x${clock}`) - (now & clockMask)) & clockMask
  if (lead < longestLead && now + lead > lastStamp) lastStamp = now + lead
}

function nextStamp(): bigint {
  const now = BigInt(Date.now()) * 0x1000n
  lastStamp = now > lastStamp ? now : lastStamp + 1n
  return lastStamp
}

function clockPart(stamp: bigint): string {
  return (stamp & clockMask).toString(16).padStart(12, '0')
}

function randomPart(): string {
  return Array.from(randomBytes(14), (byte) => letters[byte % letters.length]).join('')
}
