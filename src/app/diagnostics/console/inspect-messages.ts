/*
 * Console tools that read the open session's messages and their parts, print what they find and
 * return it for further use. Those that need a session get it from `currentSession`, which prints
 * an error if there is none; they then end early with null, false or empty results.
 * `describeContent` decides what counts as empty both for the last message and for the search
 * through the chat. `describeTiming` makes the rows on which the completion analysis does its
 * counting.
 */
import type { AssistantMessage, MessageRecord, PartRecord } from '../../../runtime/opencode/records'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { MessageStreamStore } from '../../../sync/messages/message-stream-store'
import { readMessageParts, readSessionMessages } from '../../../sync/sync-reads'

// What the chat on screen is made of, for a developer at the console.

const partsOf = ({ id }: MessageRecord): readonly PartRecord[] => readMessageParts(id) ?? []

function currentSession(): string | null {
  const { currentSessionId } = useSessionUiStore.getState()
  if (!currentSessionId) console.log('[ERROR] No active session')
  return currentSessionId
}

function summarizePart(part: PartRecord) {
  const { id, type } = part
  if (part.type === 'text') return { id, type, text: part.text, textLength: part.text.length }
  if (part.type === 'tool') return { id, type, tool: part.tool, state: part.state.status }
  return { id, type }
}

/**
 * The two kinds of emptiness exclude each other. No parts at all is `isEmpty`; parts without a
 * tool or any text beyond whitespace are `isEmptyResponse`. A message with only reasoning is
 * therefore an empty response.
 */
function describeContent(parts: readonly PartRecord[]) {
  const hasText = parts.some((part) => part.type === 'text' && part.text.trim() !== '')
  const hasTools = parts.some(({ type }) => type === 'tool')
  return { hasText, hasTools, isEmpty: parts.length === 0, isEmptyResponse: parts.length > 0 && !hasText && !hasTools }
}

const isOfAssistant = (message: MessageRecord): message is AssistantMessage => message.role === 'assistant'

export function getLastAssistantMessage() {
  const sessionId = currentSession()
  if (!sessionId) return null
  const messages = readSessionMessages(sessionId)
  // Later messages of the user are passed over, so this need not be the last message of the chat.
  const raw = messages.findLast(isOfAssistant)
  if (!raw) {
    console.log(messages.length === 0 ? '[ERROR] No messages in current session' : '[ERROR] No assistant messages found in current session')
    return null
  }
  const parts = partsOf(raw)
  const { hasText, hasTools, isEmpty, isEmptyResponse } = describeContent(parts)
  const common = { messageId: raw.id, partsCount: parts.length, isEmpty, isEmptyResponse }
  const record = { ...common, role: raw.role, timestamp: raw.time.created, parts: parts.map(summarizePart), raw }
  console.log('[INSPECT] Last Assistant Message:', record)
  console.log('[SUMMARY] Summary:', { ...common, hasText, hasTools })
  if (isEmpty) console.warn('[WARNING] Message has NO parts!')
  if (isEmptyResponse) console.warn('[WARNING] Message has parts but NO meaningful content (empty text, no tools)!')
  return record
}

/**
 * True means that something is wrong. False stands both for a message with content and for having
 * none to judge; the printed lines tell which.
 */
export function checkLastMessage(): boolean {
  const record = getLastAssistantMessage()
  if (!record) return false
  const { messageId, isEmpty, isEmptyResponse, partsCount, parts } = record
  if (!isEmpty && !isEmptyResponse) {
    console.log('[OK] Last message looks good!')
    return false
  }
  console.error('[ALERT] PROBLEMATIC MESSAGE DETECTED!')
  console.error('Details:', { messageId, isEmpty, isEmptyResponse, partsCount })
  if (partsCount > 0) console.error('Parts:', parts)
  return true
}

// ---- whole chats

const longestText = 80

/**
 * A text of 80 characters stays whole. One of 100 becomes its first 80 followed by `… (100
 * characters)`, so the result can be slightly longer than the limit.
 */
export function truncateString(text: string): string {
  return text.length > longestText ? `${text.slice(0, longestText)}… (${text.length} characters)` : text
}

function truncatePart(part: PartRecord) {
  if (part.type === 'text' || part.type === 'reasoning') return { ...part, text: truncateString(part.text) }
  if (part.type !== 'tool') return part
  // The state is copied before its strings are replaced, because the part comes from what the chat
  // itself reads. A shallow copy is enough, as only fields at its top are set.
  const state: Record<string, unknown> = { ...part.state }
  // Not every state of a tool has these fields, so whatever is no string is left as it is.
  for (const name of ['output', 'error']) if (typeof state[name] === 'string') state[name] = truncateString(state[name])
  return { ...part, state }
}

export function truncateMessages(messages: readonly MessageRecord[]) {
  return messages.map((message) => ({ ...message, parts: partsOf(message).map(truncatePart) }))
}

/**
 * The two forms differ in more than length: only the truncated one carries `parts`. The plain one
 * hands back the records as `readSessionMessages` gave them.
 */
export function getAllMessages(isTruncated = false) {
  const sessionId = currentSession()
  if (!sessionId) return []
  const messages = readSessionMessages(sessionId)
  console.log(`[MESSAGES] Total messages in session: ${messages.length}`)
  messages.forEach((message, index) => console.log(`[${index}] ${message.role} - ${message.id} - ${partsOf(message).length} parts`))
  return isTruncated ? truncateMessages(messages) : messages
}

/**
 * An empty list means either that no session is open or that no message is empty; the count is
 * printed only in the second case.
 */
export function findEmptyMessages(): readonly AssistantMessage[] {
  const sessionId = currentSession()
  if (!sessionId) return []
  const empty = readSessionMessages(sessionId)
    .filter(isOfAssistant)
    .filter((message) => {
      const { isEmpty, isEmptyResponse } = describeContent(partsOf(message))
      return isEmpty || isEmptyResponse
    })
  console.log(`[INSPECT] Found ${empty.length} empty assistant messages`)
  empty.forEach((message, index) => {
    const { id: messageId, providerID: provider, modelID: model, time } = message
    console.log(`[${index}] Empty message:`, { messageId, partsCount: partsOf(message).length, provider, model, timestamp: time.created })
  })
  return empty
}

// ---- what is being written

export function getStreamingState() {
  const { streamingMessageIds, messageStreamStates: streamStates } = MessageStreamStore.getState()
  // This doesn't go through `currentSession`, so a missing session prints no error and the maps
  // are still shown in whole.
  const streamingMessageId = streamingMessageIds[useSessionUiStore.getState().currentSessionId ?? ''] ?? null
  console.log('[STREAM] Streaming State:', {
    streamingMessageId,
    streamingMessageIds: Object.entries(streamingMessageIds),
    messageStreamStates: Object.entries(streamStates),
  })
  return { streamingMessageId, streamingMessageIds, streamStates }
}

export function checkCompletionStatus() {
  const sessionId = currentSession()
  if (!sessionId) return null
  const raw = readSessionMessages(sessionId).findLast(isOfAssistant)
  if (!raw) {
    console.log('[ERROR] No assistant messages')
    return null
  }
  const { streamingMessageIds, messageStreamStates } = MessageStreamStore.getState()
  const { completed } = raw.time
  const streamingMessageId = streamingMessageIds[sessionId] ?? null
  // Completion takes both signs. A message with a completed time but another finish reason than
  // `stop` has `hasCompletedFlag` true and `messageIsComplete` false.
  const hasStopReason = raw.finish === 'stop'
  const hasCompletedFlag = typeof completed === 'number' && completed > 0
  const messageIsComplete = hasStopReason && hasCompletedFlag
  console.log('[SUMMARY] Completion Status:')
  const lines: [name: string, ...values: unknown[]][] = [
    ['Message ID:', raw.id],
    ['time.completed:', completed, `(type: ${typeof completed})`],
    ['hasCompletedFlag:', hasCompletedFlag],
    ['hasStopReason:', hasStopReason],
    ['messageIsComplete:', messageIsComplete],
    ['lifecycle phase:', messageStreamStates[raw.id]?.phase],
    ['isStreamingCandidate:', streamingMessageId === raw.id],
    ['streamingMessageId:', streamingMessageId],
  ]
  lines.forEach((line) => console.log(...line))
  return { messageId: raw.id, completed, hasCompletedFlag, hasStopReason, messageIsComplete, raw }
}

/**
 * Missing and non-finite times are left out first: `[undefined, 5, 3]` gives 5. With none left the
 * answer is null, where a bare `Math.max()` would give `-Infinity` and spoil the comparisons.
 */
const latest = (times: readonly (number | undefined)[]) => {
  const known = times.filter((time): time is number => Number.isFinite(time))
  return known.length > 0 ? Math.max(...known) : null
}

/**
 * Builds one row, whose keys become the column heads of the printed table. Without a completed
 * time only `completed_missing` is true among the completion flags, because the others ask what
 * was still open or later at that moment.
 */
function describeTiming(message: MessageRecord, index: number) {
  const parts = partsOf(message)
  const tools = parts.filter((part) => part.type === 'tool')
  const thoughts = parts.filter((part) => part.type === 'reasoning')
  const completedAt = latest([message.time.completed])
  // A tool that has ended counts with its end, one that has only started with its start, and one
  // whose state has no `time` not at all.
  const latestToolTimestamp = latest(
    tools.map(({ state }) => ('time' in state ? ('end' in state.time ? state.time.end : state.time.start) : undefined)),
  )
  const latestReasoningTimestamp = latest(thoughts.map(({ time }) => time.end ?? time.start))
  // Strictly earlier: completed at 1000 with a tool that ended at 1200 is true, with one that
  // ended at 1000 false. An unknown time on either side is false, too.
  const isBefore = (time: number | null) => completedAt !== null && time !== null && completedAt < time
  return {
    index,
    messageId: message.id,
    role: message.role,
    completedAt,
    latestToolTimestamp,
    latestReasoningTimestamp,
    latestPartTimestamp: latest([latestToolTimestamp ?? undefined, latestReasoningTimestamp ?? undefined]),
    completed_missing: completedAt === null,
    completed_before_tool: isBefore(latestToolTimestamp),
    completed_before_reasoning: isBefore(latestReasoningTimestamp),
    running_tools_when_completed:
      completedAt !== null && tools.some(({ state }) => state.status === 'pending' || state.status === 'running'),
    reasoning_open_when_completed: completedAt !== null && thoughts.some(({ time }) => time.end === undefined),
    has_tools: tools.length > 0,
    has_reasoning: thoughts.length > 0,
  }
}

type TimingOptions = { includeNonAssistant?: boolean; verbose?: boolean; maxTableRows?: number }

export function analyzeMessageCompletionConsistency({
  includeNonAssistant = false,
  verbose = true,
  maxTableRows = 25,
}: TimingOptions = {}) {
  const sessionId = currentSession()
  // The shape stays the same without a session, so a caller can take `summary` and `rows` apart in
  // either case.
  if (!sessionId) return { summary: null, rows: [] }
  const messages = readSessionMessages(sessionId)
  // `index` counts the filtered messages. In a chat of user, assistant, user, assistant the rows
  // get 0 and 1, while `getAllMessages` prints the same two at 1 and 3.
  const rows = messages.filter((message) => includeNonAssistant || isOfAssistant(message)).map(describeTiming)
  // One message can count under several headings, so the figures needn't add up to
  // `analyzedMessages`.
  const count = (isMeant: (row: (typeof rows)[number]) => boolean) => rows.filter(isMeant).length
  const summary = {
    totalMessages: messages.length,
    analyzedMessages: rows.length,
    completedMissing: count((row) => row.completed_missing),
    completedBeforeTool: count((row) => row.completed_before_tool),
    completedBeforeReasoning: count((row) => row.completed_before_reasoning),
    runningToolsWhenCompleted: count((row) => row.running_tools_when_completed),
    reasoningOpenWhenCompleted: count((row) => row.reasoning_open_when_completed),
    withTools: count((row) => row.has_tools),
    withReasoning: count((row) => row.has_reasoning),
  }
  // The limit cuts only the printed table: of 30 rows 25 are shown by default, but the summary and
  // the returned `rows` cover all 30.
  if (verbose) {
    console.table(rows.slice(0, maxTableRows))
    if (rows.length > maxTableRows) console.log(`Displayed first ${maxTableRows} rows out of ${rows.length}.`)
    console.log('[SUMMARY] Message completion timing:', summary)
  }
  return { summary, rows }
}
