// Ids that the application gives to what it sends to OpenCode. They have OpenCode's own form, so that both sort
// together as texts: the clock first, then chance.

const letters = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
const stampsInMillisecond = 0x1000n
const clockMask = (1n << 48n) - 1n

let lastStamp = 0n

/** A new id like "msg_f3a4b5c60001k3J9x0QaZb7TuV". It sorts after every id made before it, also when the clock is set back. */
export function createMessageId(prefix = 'msg'): string {
  return createId(prefix, nextStamp())
}

/** Session ids sort the other way round: the newest comes first. */
export function createSessionId(): string {
  return createId('ses', ~nextStamp())
}

function nextStamp(): bigint {
  const now = BigInt(Date.now()) * stampsInMillisecond
  lastStamp = now > lastStamp ? now : lastStamp + 1n
  return lastStamp
}

/**
 * The same id for the same time and reason, whoever asks. OpenCode takes an id only once, so several windows may send the message
 * that follows from something without its being there twice.
 */
export function deriveMessageId(time: number, reason: string): string {
  let state = 0x811c9dc5
  const bytes = Uint8Array.from({ length: 14 }, (_, round) => {
    for (const letter of `${round}${reason}`) state = Math.imul(state ^ letter.codePointAt(0)!, 0x01000193)
    return state >>> 24
  })
  return createId('msg', BigInt(Math.floor(time)) * stampsInMillisecond, bytes)
}

function createId(prefix: string, stamp: bigint, chance = crypto.getRandomValues(new Uint8Array(14))): string {
  const clock = (stamp & clockMask).toString(16).padStart(12, '0')
  return `${prefix}_${clock}${Array.from(chance, (byte) => letters[byte % letters.length]).join('')}`
}

/** The message that an event brings into the history has the event's id under another prefix. */
export function messageIdOfEvent(eventId: string): string {
  return eventId.replace(/^evt_/, 'msg_')
}
