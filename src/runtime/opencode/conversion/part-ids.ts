// The only place that makes ids of message parts. The same message gets the same ids whether it was written here before
// OpenCode had it, came with an event, or was read from the history: only so does one take the other's place.

/** `earlier`: so many calls of the message before it have the same id. */
export function toolPartId(callID: string, earlier = 0): string {
  return earlier === 0 ? `tool:${callID}` : `tool:${callID}#${earlier}`
}

/** `index` counts the message's texts, from 0. */
export function textPartId(messageID: string, index: number): string {
  return `${messageID}:text:${index}`
}

/** `index` counts the message's thoughts, from 0. */
export function reasoningPartId(messageID: string, index: number): string {
  return `${messageID}:reasoning:${index}`
}

/** The kind of a text or thought, and its number in the id. Null for other parts. */
export function readStreamedPartId(partID: string): { kind: 'text' | 'reasoning'; ordinal: number } | null {
  const [, kind, ordinal] = /:(text|reasoning):(\d+)$/.exec(partID) ?? []
  return kind ? { kind: kind as 'text' | 'reasoning', ordinal: Number(ordinal) } : null
}

export function userTextPartId(messageID: string): string {
  return `${messageID}:text`
}

export function userFilePartId(messageID: string, index: number): string {
  return `${messageID}:file:${index}`
}

export function userAgentPartId(messageID: string, index: number): string {
  return `${messageID}:agent:${index}`
}

/** A file that a tool answered with. */
export function toolFilePartId(call: { sessionID: string; messageID: string; callID: string }, index: number): string {
  return `${call.sessionID}:${call.messageID}:${call.callID}:file:${index}`
}
