import type { MessageRecord, PartRecord, ReasoningPart, TextPart, ToolPart, ToolState } from '../../runtime/opencode/records'
import { isOnlyOnServer } from '../../runtime/opencode/sent-files'
import { getCompactedOutputInfo } from '../../runtime/opencode/tool-calls/finished-tool-output'
import { keepIfSame } from '../same-content'
import {
  joinLooseText,
  joinTexts,
  loosenTexts,
  streamedText,
  type StreamedTexts,
  withoutStreamedText,
  withStreamedText,
} from '../events/streamed-text'
import { toldIdOf } from '../events/told-parts'

// Parts are known from events and from reading them, and neither is always the newer. What is further on wins. All of
// these answer the held object when nothing changes.

const toolProgress: Record<ToolState['status'], number> = { pending: 0, running: 1, completed: 2, error: 2 }

export function isOpenTool(part: PartRecord): part is ToolPart {
  return part.type === 'tool' && toolProgress[part.state.status] < 2
}

function isStreamed(part: PartRecord): part is TextPart | ReasoningPart {
  return part.type === 'text' || part.type === 'reasoning'
}

/**
 * A part as an event tells it: its beginning or its end. The beginning may come late, when the part was read meanwhile;
 * `ahead` is then what the following events will say again.
 */
export function mergeUpdatedPart(held: PartRecord, told: PartRecord): { part: PartRecord; ahead: string } {
  if (isStreamed(held) && isStreamed(told)) {
    const isBeginning = held.text.startsWith(told.text)
    if (told.time.end === undefined && isBeginning) {
      return { part: held, ahead: held.time.end === undefined ? held.text.slice(told.text.length) : '' }
    }
    const text = chooseEndedText(held.text, told.text)
    return { part: keepIfSame<PartRecord>(held, { ...told, text, time: { ...held.time, ...told.time } }), ahead: '' }
  }
  if (held.type === 'tool' && told.type === 'tool') {
    const ahead = held.state.status === 'pending' ? held.state.raw : ''
    return { part: told.state.status === 'pending' ? held : keepIfSame<PartRecord>(held, told), ahead }
  }
  return { part: keepIfSame(held, told), ahead: '' }
}

/**
 * An OpenCode that died in the midst of a text has forgotten how far it was. Whoever was reading has not, unless what is left over
 * only says the end once more.
 */
function chooseEndedText(held: string, told: string): string {
  const isLonger = held.startsWith(told) && !told.endsWith(held.slice(told.length))
  return isLonger ? held : told
}

type Reading = {
  parts: readonly PartRecord[]
  /** The message had ended when it was read. */
  isFinal: boolean
  /** The message ended before its time, so that it may lack texts which were seen here. */
  isCutOff: boolean
  /** Events were missed since: what is read now is not yet what they go on from. */
  isOutdated: boolean
}

export function mergeReadParts(
  held: PartRecord[] | undefined,
  { parts, isFinal, isCutOff, isOutdated }: Reading,
  texts: StreamedTexts,
): { parts: PartRecord[]; texts: StreamedTexts } {
  const merged = parts.map((read, index) => {
    const own = held?.find(({ id }) => id === read.id)
    if (isFinal || isOutdated || streamedText(read) === null) return own ? mergeWholePart(own, read, isCutOff) : read
    const told = toldIdOf(read, index)
    const key = !own && texts[read.id] === undefined && texts[told]?.loose !== undefined ? told : read.id
    const { part, ahead } = mergeGrowingPart(own, read, texts[key])
    if (key !== read.id) texts = withoutStreamedText(texts, key)
    texts = ahead ? { ...texts, [read.id]: { messageID: read.messageID, ahead } } : withoutStreamedText(texts, read.id)
    return part
  })
  if (isOutdated) texts = loosenTexts(texts, merged)
  // While the message grows, the events may know of parts that were not there yet when it was read.
  const missing = (held ?? []).filter(({ id }) => !parts.some((read) => read.id === id))
  const kept = !isFinal ? missing : isCutOff ? missing.filter((part) => isStreamed(part) && !isToldIn(part, parts)) : []
  const all = [...merged, ...kept]
  const isSame = held?.length === all.length && all.every((part, index) => part === held[index])
  return { parts: held && isSame ? held : all, texts }
}

/** Whether one of these says the same under another id. */
function isToldIn({ type, text }: TextPart | ReasoningPart, parts: readonly PartRecord[]): boolean {
  return parts.some((part) => part.type === type && part.text !== '' && (part.text.startsWith(text) || text.startsWith(part.text)))
}

/** What this window has sent itself it need not fetch. */
export function keepOwnFile(held: PartRecord | undefined, told: PartRecord): PartRecord {
  if (told.type !== 'file' || !isOnlyOnServer(told.url) || held?.type !== 'file' || held.mime !== told.mime) return told
  return held.url.startsWith('data:') ? { ...told, url: held.url } : told
}

function mergeWholePart(held: PartRecord, told: PartRecord, isCutOff: boolean): PartRecord {
  let read = keepOwnFile(held, told)
  if (held.type === 'tool' && read.type === 'tool') return mergeTools(held, read)
  const [heldText, readText] = [streamedText(held), streamedText(read)]
  if (readText !== null && (heldText === null || heldText.startsWith(readText))) return held
  if (isCutOff && isStreamed(held) && isStreamed(read)) read = { ...read, text: chooseEndedText(held.text, read.text) }
  // The history gives texts the times of their message; those that the events told are better.
  if (held.type === 'text' && read.type === 'text') return keepIfSame(held, { ...read, time: { ...read.time, ...held.time } })
  return keepIfSame(held, read)
}

function mergeGrowingPart(
  held: PartRecord | undefined,
  read: PartRecord,
  { loose, ahead = '' }: { loose?: string; ahead?: string } = {},
): { part: PartRecord; ahead: string } {
  const readText = streamedText(read) ?? ''
  const heldText = held ? streamedText(held) : ''
  if (heldText === null) return { part: held!, ahead: '' }
  if (!held && loose === undefined) return { part: read, ahead: '' }
  const joined = loose === undefined ? joinTexts(heldText, readText) : joinLooseText(loose, readText)
  if (joined.text === heldText) return { part: held!, ahead: loose === undefined ? ahead : joined.ahead }
  return { part: withStreamedText(held ?? read, joined.text), ahead: loose === undefined ? ahead + joined.ahead : joined.ahead }
}

function mergeTools(held: ToolPart, read: ToolPart): ToolPart {
  const isOlder = toolProgress[read.state.status] < toolProgress[held.state.status]
  const isWithoutOutput = getCompactedOutputInfo(read) !== null && getCompactedOutputInfo(held) === null
  if (isOlder || (isWithoutOutput && read.state.status === held.state.status)) return held
  if (held.state.status !== 'running' || read.state.status !== 'running') return keepIfSame(held, read)
  const metadata = read.state.metadata ?? held.state.metadata
  return keepIfSame(held, { ...read, state: { ...read.state, ...(metadata && { metadata }) } })
}

/** A message that has ended has no tool at work: what still looks like it was interrupted. */
export function settleInterruptedTools(info: MessageRecord, parts: PartRecord[]): PartRecord[] {
  const end = info.time.completed
  if (info.role !== 'assistant' || end === undefined || !parts.some(isOpenTool)) return parts
  return parts.map((part) => (isOpenTool(part) ? interruptTool(part, end) : part))
}

/** A word of this window, and not of OpenCode. */
export const interruptedError = 'Interrupted'

export function interruptTool(part: ToolPart, end: number): ToolPart {
  const { state } = part
  const start = state.status === 'running' ? state.time.start : end
  const metadata = state.status === 'running' && state.metadata ? { metadata: state.metadata } : {}
  return {
    ...part,
    state: { status: 'error', input: state.input, error: interruptedError, halt: 'stopped', ...metadata, time: { start, end } },
  }
}
