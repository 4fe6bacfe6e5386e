import type { PartRecord } from '../../runtime/opencode/records'

// Texts grow by events, and are read as a whole when a session is opened or after an outage. Both are brought together
// here, so that no word is lost and none shows twice. An end of the text that comes as a whole settles whatever is left.

/** By part. An entry lives until text and events are in step again, or the part is complete. */
export type StreamedTexts = Record<string, StreamedText>

type StreamedText = {
  messageID: string
  /** What events bring while it is not known what comes before it: waits until the text is read. */
  loose?: string
  /** The end of the held text, whose events are still to come. */
  ahead?: string
}

const mostEntries = 200

/** What still grows of a part; null when nothing does. */
export function streamedText(part: PartRecord): string | null {
  if (part.type === 'text' || part.type === 'reasoning') return part.time.end === undefined ? part.text : null
  return part.type === 'tool' && part.state.status === 'pending' ? part.state.raw : null
}

export function withStreamedText(part: PartRecord, text: string): PartRecord {
  if (part.type === 'text' || part.type === 'reasoning') return { ...part, text }
  if (part.type !== 'tool' || part.state.status !== 'pending') return part
  return { ...part, state: { ...part.state, raw: text } }
}

/** What the delta adds to the text. */
export function takeDelta(texts: StreamedTexts, partID: string, delta: string): { addition: string; texts: StreamedTexts } {
  const ahead = texts[partID]?.ahead
  if (!ahead) return { addition: delta, texts }
  if (ahead.length > delta.length && ahead.startsWith(delta)) {
    return { addition: '', texts: { ...texts, [partID]: { ...texts[partID]!, ahead: ahead.slice(delta.length) } } }
  }
  // Something else came than was read ahead: then it is new.
  const addition = delta.startsWith(ahead) ? delta.slice(ahead.length) : delta
  return { addition, texts: withoutStreamedText(texts, partID) }
}

export function keepLoose(texts: StreamedTexts, messageID: string, partID: string, delta: string): StreamedTexts {
  const kept = { ...texts, [partID]: { messageID, loose: (texts[partID]?.loose ?? '') + delta } }
  const ids = Object.keys(kept)
  if (ids.length > mostEntries) delete kept[ids[0]!]
  return kept
}

export function withoutStreamedText(texts: StreamedTexts, partID: string): StreamedTexts {
  if (!(partID in texts)) return texts
  const { [partID]: _settled, ...rest } = texts
  return rest
}

export function withoutTextsOfMessage(texts: StreamedTexts, messageID: string): StreamedTexts {
  const entries = Object.entries(texts)
  const kept = entries.filter(([, text]) => text.messageID !== messageID)
  return kept.length === entries.length ? texts : Object.fromEntries(kept)
}

/** Events were missed: what comes now of texts that grow may not belong to their present end. */
export function loosenTexts(texts: StreamedTexts, parts: Iterable<PartRecord>): StreamedTexts {
  const growing = [...parts].filter((part) => streamedText(part) !== null && texts[part.id]?.loose === undefined)
  if (growing.length === 0) return texts
  return { ...texts, ...Object.fromEntries(growing.map(({ id, messageID }) => [id, { messageID, loose: '' }])) }
}

type Joined = { text: string; ahead: string }

/** The text that events built without a gap and the one that was read: one of them is only further on. */
export function joinTexts(built: string, read: string): Joined {
  if (built.startsWith(read)) return { text: built, ahead: '' }
  return { text: read, ahead: read.startsWith(built) ? read.slice(built.length) : '' }
}

/** Shorter matches are more often chance than not. */
const leastOverlap = 3
/** A text that is read is hardly ever further ahead of the events than this. */
const longestLead = 1_000

/** Joins the text that was read with what events brought since some moment before. */
export function joinLooseText(loose: string, read: string): Joined {
  for (let common = Math.min(loose.length, read.length); common >= Math.min(leastOverlap, loose.length) && common > 0; common--) {
    if (read.endsWith(loose.slice(0, common))) return { text: read + loose.slice(common), ahead: '' }
  }
  const place = loose.length < leastOverlap ? -1 : read.indexOf(loose, Math.max(0, read.length - longestLead))
  return place < 0 ? { text: read + loose, ahead: '' } : { text: read, ahead: read.slice(place + loose.length) }
}
