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

function createId(prefix: string, stamp: bigint): string {
  const clock = (stamp & clockMask).toString(16).padStart(12, '0')
  const chance = Array.from(crypto.getRandomValues(new Uint8Array(14)), (byte) => letters[byte % letters.length])
  return `${prefix}_${clock}${chance.join('')}`
}

/** The message that an event brings into the history has the event's id under another prefix. */
export function messageIdOfEvent(eventId: string): string {
  return eventId.replace(/^evt_/, 'msg_')
}

/** The id that an event must have for its message to get this one. */
export function eventIdOfMessage(messageId: string): string {
  return messageId.replace(/^msg_/, 'evt_')
}
