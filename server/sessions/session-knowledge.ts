/*
 * Brings the agent what it should know beside the conversation: pinned messages, texts from
 * `knowledge` and the wanted style of its answers. A sync collects these for one session, fits
 * them into the size of an entry and writes only what differs from the entries that OpenCode
 * holds. Where OpenCode knows no such entries, a message tells the same, and `toldInMessages`
 * remembers what was said last. The pin route only changes the session's metadata; the agent hears
 * of it with the next sync.
 */
import type { InstructionEntryInfo, SessionInfo, SessionMessageInfo } from '@opencode/client'
import { responseStyleText } from '../../src/contract/response-style'
import { knowledgePinSchema, knowledgeSyncSchema } from '../../src/contract/session-knowledge'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { wrapSystemNote } from '../../src/lib/prompt/agent-notes'
import type { KnowledgePins, ToldText } from '../automation/knowledge'
import { readMessagesSince } from '../opencode/sessions/read-turns'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { askOpenCode, isUnknownCall, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import { instructionsPath } from '../opencode/experimental-calls'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import type { Room, Services } from '../services'
import type { SessionBook } from './session-book'

/** A prompt waits for this. */
const longestWait = 3_000

/** OpenCode refuses longer entries. */
const largestEntry = 8 * 1024
const shortestCut = 200

const ownPrefix = 'morvalen.'

export const sessionKnowledgeRoom: Room = ({ http }, services) => {
  const { sessions, knowledge } = services

  http.get('/api/session-knowledge/summary', async ({ req }) => {
    const { directory = '', sessionId = '' } = req.query()
    return answerJson(await knowledge.summarize(directory, pinsOf(sessions, sessionId)))
  })

  http.post('/api/session-knowledge/pin', async (context) => {
    const { sessionId, kind, id, pinned } = await readBody(context.req.raw, knowledgePinSchema)
    // Turns the kind into the name of its list, `note` into `notes`.
    const field = `${kind}s` as const
    const held = pinsOf(sessions, sessionId)
    // Removed first and then added, so pinning twice leaves one entry, now the last, and unpinning
    // what isn't pinned changes nothing.
    const pins = { ...held, [field]: [...held[field].filter((one) => one !== id), ...(pinned ? [id] : [])] }
    await sessions.patchMetadata(sessionId, { morvalen: { project_context_pins: pins } })
    return answerJson({ pins })
  })

  http.post('/api/session-knowledge/sync', async (context) => {
    const { sessionId } = await readBody(context.req.raw, knowledgeSyncSchema)
    await syncSessionKnowledge(services, sessionId)
    return new Response(null, { status: 204 })
  })
}

function pinsOf(sessions: SessionBook, sessionId: string): KnowledgePins {
  const { morvalen } = sessions.metadata(sessionId) as { morvalen?: MorvalenMetadata }
  // The empty lists come first, so that stored ones replace them and callers find both lists even
  // for a session without pins.
  return { notes: [], plans: [], ...morvalen?.project_context_pins }
}

/** What the agent is to know in a session beside its conversation, as instruction entries of OpenCode. */
export async function syncSessionKnowledge(services: Services, sessionId: string): Promise<void> {
  const { openCode, sessions, settings, knowledge, folders } = services
  const { morvalen } = sessions.metadata(sessionId) as { morvalen?: MorvalenMetadata }
  const pins = (morvalen?.context_obligatory_messages ?? []).map(({ id }) => id)
  const { location, revert } = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)
  // Started here and awaited at the end, so it runs beside the reads and writes, and the sync is
  // not over before it is done.
  const preparing = folders.prepare(location.directory)
  // What was taken back is there until the next prompt, which must not be answered with it in mind.
  const hidden = revert && pins.length > 0 ? await readMessagesSince(openCode, sessionId, revert.messageID, Infinity) : []
  const pinned = pins.filter((id) => id !== revert?.messageID && !hidden.some((message) => message.id === id))
  const [messages, texts] = await Promise.all([
    readMessageTexts(openCode, sessionId, pinned),
    knowledge.textsFor(location.directory, pinsOf(sessions, sessionId)),
  ])
  // Null for the pins or the style makes `writeEntries` take that entry away.
  await writeEntries(openCode, sessionId, {
    ...Object.fromEntries(Object.entries(texts).flatMap(([key, text]) => fitText(key, text))),
    'morvalen.pinned-messages': fitTexts(messages),
    'morvalen.response-style': responseStyleText(settings.read()),
  })
  await preparing
}

// ---- entries

/** Writes what differs from what OpenCode has, and takes away those of ours that are no longer wanted. Null: there must be no such entry. */
async function writeEntries(openCode: OpenCodeLink, sessionId: string, wanted: Record<string, string | null>): Promise<void> {
  // One time limit for the list and all the writes together, not one for each call.
  const signal = AbortSignal.timeout(longestWait)
  const response = await openCode.request(instructionsPath(sessionId), { signal })
  if (isUnknownCall(response)) return tellInMessage(openCode, sessionId, wanted)
  // Without the list there is no telling what differs, so nothing is written and the prompt goes
  // on without an error.
  if (!response.ok) return
  const { data } = (await response.json()) as { data: InstructionEntryInfo[] }
  // Entries without the prefix are not ours: leaving them out here keeps them from being deleted
  // below.
  const held = new Map(data.filter(({ key }) => key.startsWith(ownPrefix)).map(({ key, value }) => [key, value]))
  await Promise.all(
    [...new Set([...held.keys(), ...Object.keys(wanted)])].map(async (key) => {
      // A key that is held but no longer wanted becomes null and is deleted, such as
      // `morvalen.note-1-3` once that text fits into two parts.
      const value = wanted[key] ?? null
      if (value === (held.get(key) ?? null)) return
      const change =
        value === null
          ? { method: 'DELETE' }
          : { method: 'PUT', body: JSON.stringify({ value }), headers: { 'content-type': 'application/json' } }
      await openCode.request(instructionsPath(sessionId, key), { ...change, signal })
    }),
  )
}

/** By session, since this server has started. */
const toldInMessages = new Map<string, string>()

/** For an OpenCode that takes no such entries: a message says the same, and once more when something has changed. */
async function tellInMessage(openCode: OpenCodeLink, sessionId: string, wanted: Record<string, string | null>): Promise<void> {
  const text = Object.values(wanted).filter(Boolean).join('\n\n')
  const told = toldInMessages.get(sessionId) ?? ''
  // Also ends the first call when there is nothing to tell, since both are empty then.
  if (text === told) return
  // The agent still sees earlier notes in the conversation, so a later one has to say that it
  // replaces them, or that nothing holds any more.
  const note = wrapSystemNote(`${told && 'This holds in place of the last such note.\n\n'}${text || 'Nothing of it holds any more.'}`)
  await askOpenCode(openCode, `${sessionPath(sessionId)}/synthetic`, { method: 'POST', body: { text: note, resume: false } })
  // Set only after the call, so that one that throws is made again with the next sync.
  toldInMessages.set(sessionId, text)
}

/**
 * Counts the bytes of the text as JSON: the quotes add two, a line break takes two, and so does an
 * `ä`.
 */
const isShortEnough = (text: string) => Buffer.byteLength(JSON.stringify(text)) <= largestEntry

/** The entries that tell this. */
function fitText(key: string, { text, rest }: ToldText): [key: string, text: string][] {
  // Three cases: a short text is one entry; a long one with a `rest` is cut and ends with that
  // hint; a long one without is spread over `key`, `key-2`, `key-3` and so on.
  if (isShortEnough(text)) return [[key, text]]
  if (rest !== null) return [[key, takeStart(text, (start) => `${start}…\n\n${rest}`).entry]]
  const entries: [string, string][] = []
  for (let left = text; left !== '';) {
    const number = entries.length + 1
    const { start, entry } = takeStart(left, (part) => (number === 1 ? part : `This goes on from part ${number - 1}:\n\n${part}`))
    entries.push([number === 1 ? key : `${key}-${number}`, entry])
    // Moves on by the length of the bare part, not of the entry, whose lead-in is no part of the
    // text.
    left = left.slice(start.length)
  }
  return entries
}

/** As much of the text as fits into an entry. */
function takeStart(text: string, describe: (start: string) => string): { start: string; entry: string } {
  // Each character takes at least one byte, so no more than this could ever fit. Steps of a tenth
  // do the rest: 8,192 times `ä` comes down in seven steps to 3,915, which is 7,832 bytes with the
  // quotes. Only `start` shrinks, so what `describe` adds must fit into an entry by itself.
  let start = text.slice(0, largestEntry)
  while (!isShortEnough(describe(start))) start = start.slice(0, Math.floor(start.length * 0.9))
  // Half a sign would be none.
  if (start.length < text.length) start = start.replace(/[\uD800-\uDBFF]$/, '')
  return { start, entry: describe(start) }
}

/** One text that OpenCode takes. Texts that are too long together are cut, and of very many the last ones stay. */
function fitTexts(texts: readonly string[]): string | null {
  let kept = texts
  let length = largestEntry
  while (kept.length > 0) {
    const text = kept.map((part) => (part.length > length ? `${part.slice(0, length)}…` : part)).join('\n\n---\n\n')
    if (isShortEnough(text)) return text
    // All texts share one limit, which falls by a fifth each time: 8,192, 6,553, 5,242 and so on
    // to 228 and then 182. Only from there on is the first text dropped, one per round.
    if (length > shortestCut) length = Math.floor(length * 0.8)
    else kept = kept.slice(1)
  }
  // Reached when there are no texts, and the entry is then taken away.
  return null
}

// ---- pinned messages

async function readMessageTexts(openCode: OpenCodeLink, sessionId: string, messageIds: readonly string[]): Promise<string[]> {
  const texts = await Promise.all(messageIds.map((id) => readMessageText(openCode, sessionId, id)))
  // The order of the pins is kept; those without words would only leave empty sections.
  return texts.filter((text) => text !== '')
}

/** Empty for a message that is gone. */
async function readMessageText(openCode: OpenCodeLink, sessionId: string, messageId: string): Promise<string> {
  const path = `${sessionPath(sessionId)}/message/${encodeURIComponent(messageId)}`
  const response = await openCode.request(path, { signal: AbortSignal.timeout(longestWait) })
  if (!response.ok) return ''
  const { data: message } = (await response.json()) as { data: SessionMessageInfo }
  if (message.type === 'user') return `User: ${message.text.trim()}`
  if (message.type !== 'assistant') return ''
  const text = message.content
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n')
    .trim()
  // An answer without words, one of tool calls for instance, stays empty instead of becoming a
  // bare label, so that it is filtered out.
  return text && `Assistant: ${text}`
}
