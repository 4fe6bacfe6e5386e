/*
 * Builds the state of a session from its events, one by one. `projectEvent` looks up the handler
 * for the event's type in `projections`, and the handler changes the state in place. Times and new
 * message ids come from the event, not from the clock, so reading a log again gives the same ones.
 * Order matters: a start creates the entry that later deltas and the end look for, and if it is
 * missing they have no entry to change.
 */
import type {
  SessionInboxInfo,
  SessionInfo,
  SessionMessageAssistant,
  SessionMessageAssistantTool,
  SessionMessageCompaction,
  SessionMessageIdle,
  SessionMessageInfo,
  TokenUsageInfo,
} from '@opencode/client'
import { messageIdOfEvent } from '../ids'
import type { EventData, SessionEventType } from '../kernel'
import { findAssistant, findTool, newSessionState, runningCompaction, type SessionState } from './session-state'

/**
 * Every new session starts with this same object. That works because `addUsage` builds a new sum
 * and does not write into the old one.
 */
export const noTokens: TokenUsageInfo = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }

/**
 * When an event happened, and the id for a message that arises from it.
 */
type Moment = { messageID: string; at: number }
type Projection<Type extends SessionEventType> = (state: SessionState, data: EventData<Type>, moment: Moment) => void

/** The first event of a log makes the session, every further one changes it. */
export function projectEvent(
  state: SessionState | null,
  event: { id: string; type: string; created: number; data: object },
): SessionState | null {
  const moment = { messageID: messageIdOfEvent(event.id), at: event.created }
  // Until `session.created` comes, any other event leaves the state null.
  if (!state) return event.type === 'session.created' ? createdState(event.data as EventData<'session.created'>, moment.at) : null
  // Not every type needs a handler; an event without one changes nothing. The cast is there
  // because the compiler cannot tie a type known only at run time to its handler.
  const project = projections[event.type as SessionEventType] as Projection<SessionEventType> | undefined
  project?.(state, event.data as EventData<SessionEventType>, moment)
  return state
}

function createdState(data: EventData<'session.created'>, at: number): SessionState {
  const info: SessionInfo = {
    id: data.sessionID,
    projectID: data.projectID,
    location: data.location,
    cost: 0,
    tokens: noTokens,
    time: { created: at, updated: at },
  }
  // Optional fields are set only when they hold something, so an empty title leaves no key behind.
  if (data.parentID) info.parentID = data.parentID
  if (data.title) info.title = data.title
  if (data.agent) info.agent = data.agent
  if (data.model) info.model = data.model
  if (data.subpath) info.subpath = data.subpath
  return newSessionState(info)
}

const projections: { [Type in SessionEventType]?: Projection<Type> } = {
  'session.agent.selected': (state, { agent, previous }, moment) => {
    patchInfo(state, { agent })
    state.messages.push({ type: 'agent-switched', ...base(moment), agent, ...(previous && { previous }) })
  },
  'session.model.selected': (state, { model, previous }, moment) => {
    patchInfo(state, { model })
    state.messages.push({ type: 'model-switched', ...base(moment), model, ...(previous && { previous }) })
  },
  'session.moved': (state, { location, projectID, subpath }, moment) => {
    const { info } = state
    // Taken down before `info` is replaced below; afterwards the old place would be gone.
    const previous = { location: info.location, projectID: info.projectID, ...(info.subpath && { subpath: info.subpath }) }
    state.messages.push({ type: 'location-switched', ...base(moment), location, projectID, ...(subpath && { subpath }), previous })
    // The old subpath has to be taken out first: a move that brings none would otherwise keep the
    // one of the former place.
    const { subpath: _left, ...rest } = info
    state.info = { ...rest, location, projectID, ...(subpath && { subpath }) }
    touch(state, moment.at)
  },
  'session.renamed': (state, { title }) => patchInfo(state, { title }),
  'session.viewed': (state, { idle }) => {
    const newest = state.info.time.idle
    // The mark neither goes back nor passes the newest idle time. With 50 viewed so far, an event
    // that says 80 and a newest idle time of 70, it becomes 70. Before the first idle time nothing
    // is marked.
    if (newest !== undefined) patchTime(state, { viewed: Math.max(state.info.time.viewed ?? 0, Math.min(idle, newest)) })
  },
  'session.usage.recorded': (state, { cost, tokens }) => addUsage(state, cost, tokens),

  'session.inbox.enqueued': (state, { sessionID, inboxID, item }, { at }) => {
    state.inbox.push({ id: inboxID, sessionID, time: { created: at }, ...item } as SessionInboxInfo)
  },
  'session.inbox.delivered': (state, { inboxID }, { at }) => {
    const item = takeFromInbox(state, inboxID)
    const message = item && messageOfInboxItem(item, at)
    // There is no message for an unknown id, nor for an item that becomes something else; the time
    // of the update moves in any case.
    if (message) state.messages.push(message)
    touch(state, at)
  },
  'session.inbox.cancelled': (state, { inboxID }) => void takeFromInbox(state, inboxID),
  'session.inbox.delivery.changed': (state, { inboxID, delivery }) => {
    state.inbox = state.inbox.map((item) => (item.id === inboxID ? { ...item, delivery } : item))
  },

  'session.execution.started': (state, _data, { at }) => {
    state.executing = true
    patchTime(state, { updated: at, busy: at })
  },
  'session.execution.succeeded': (state, _data, moment) => endExecution(state, { outcome: 'succeeded' }, moment),
  'session.execution.failed': (state, { error }, moment) => endExecution(state, { outcome: 'failed', error }, moment),
  'session.execution.interrupted': (state, { reason }, moment) => {
    // A shutdown records the outcome and the times but leaves no message in the conversation.
    endExecution(state, { outcome: 'interrupted' }, moment, { isMarked: reason !== 'shutdown' })
  },

  'session.instructions.updated': (state, { delta, text }, moment) => {
    // A copy, which also covers the first update, when nothing may have been announced yet:
    // spreading undefined gives an empty object.
    const announced = { ...state.announced }
    for (const [key, hash] of Object.entries(delta)) {
      // The delta names only what is different. If `a` and `b` were announced, `{ a: 'removed' }`
      // leaves `b` as it was.
      if (hash === 'removed') delete announced[key]
      else announced[key] = hash
    }
    state.announced = announced
    // The hashes are stored even when there is no text; only the message is left out.
    if (text === undefined) return
    const description = `Instructions updated: ${Object.keys(delta).join(', ')}`
    state.messages.push({ type: 'system', ...base(moment), text, description })
  },
  'session.synthetic': (state, { text, description, metadata }, moment) => {
    state.messages.push({ type: 'synthetic', ...base(moment), text, ...(description && { description }), ...(metadata && { metadata }) })
  },
  'session.skill.activated': (state, { id, name, text }, moment) => {
    state.messages.push({ type: 'skill', ...base(moment), skill: id, name, text })
  },

  'session.shell.started': (state, { shell }, moment) => {
    // `shells` holds only what still runs, while the message stays in the conversation and later
    // receives the output.
    state.shells.set(shell.id, shell)
    state.messages.push({ type: 'shell', ...base(moment), shellID: shell.id, command: shell.command, status: shell.status })
  },
  'session.shell.ended': (state, { shell, output }, { at }) => {
    state.shells.delete(shell.id)
    const message = state.messages.findLast((entry) => entry.type === 'shell' && entry.shellID === shell.id)
    if (message?.type !== 'shell') return
    const { status, exit, signal } = shell
    // `exit` is compared with undefined because 0, the code of success, would otherwise be lost.
    Object.assign(message, { status, output, ...(exit !== undefined && { exit }), ...(signal && { signal }) })
    message.time = { ...message.time, completed: at }
  },

  'session.step.started': (state, { assistantMessageID, agent, model, snapshot, started }) => {
    // From the first step on `announced` is set, even if no instructions came before it; hashes
    // already there stay.
    state.announced ??= {}
    // The id and the time come from the data here, not from the event itself, because all later
    // events of the step refer to `assistantMessageID`.
    state.messages.push({
      type: 'assistant',
      id: assistantMessageID,
      time: { created: started },
      agent,
      model,
      content: [],
      ...(snapshot && { snapshot: { start: snapshot } }),
    })
  },
  'session.step.ended': (state, data, { at }) => {
    const message = endStep(state, data, at)
    if (message) message.finish = data.finish
    // The usage is added even if the message is not found.
    addUsage(state, data.cost, data.tokens)
  },
  'session.step.failed': (state, data, { at }) => {
    const message = endStep(state, data, at)
    if (message) Object.assign(message, { error: data.error, finish: data.finish ?? 'error' })
    // A failed step may not know its usage. Both values are needed for the sum; a cost of 0 counts
    // as known.
    if (data.cost !== undefined && data.tokens) addUsage(state, data.cost, data.tokens)
  },
  'session.retry.scheduled': (state, { assistantMessageID, attempt, at, error }) => {
    const message = findAssistant(state, assistantMessageID)
    // `at` is the one from the data here, not the time of the event. The entry stays until
    // `endStep` deletes it.
    if (message) message.retry = { attempt, at, error }
  },

  'session.text.started': (state, { assistantMessageID, ordinal }) => {
    findAssistant(state, assistantMessageID)?.content.push({ type: 'text', text: '' })
    // Marks the text as open until its end arrives; `closeTexts` goes by these keys to find what a
    // run left behind.
    state.openTexts.add(textKey(assistantMessageID, 'text', ordinal))
  },
  'session.text.delta': (state, { assistantMessageID, ordinal, delta }) => {
    const entry = findText(state, assistantMessageID, 'text', ordinal)
    if (entry) entry.text += delta
  },
  'session.text.ended': (state, { assistantMessageID, ordinal, text }) => {
    const entry = findText(state, assistantMessageID, 'text', ordinal)
    // The end brings the whole text, which replaces the collected deltas, so the final text does
    // not depend on them.
    if (entry) entry.text = text
    state.openTexts.delete(textKey(assistantMessageID, 'text', ordinal))
  },
  'session.reasoning.started': (state, { assistantMessageID, ordinal }, { at }) => {
    findAssistant(state, assistantMessageID)?.content.push({ type: 'reasoning', text: '', time: { created: at } })
    state.openTexts.add(textKey(assistantMessageID, 'reasoning', ordinal))
  },
  'session.reasoning.delta': (state, { assistantMessageID, ordinal, delta }) => {
    const entry = findText(state, assistantMessageID, 'reasoning', ordinal)
    if (entry) entry.text += delta
  },
  'session.reasoning.ended': (state, { assistantMessageID, ordinal, text }, { at }) => {
    const entry = findText(state, assistantMessageID, 'reasoning', ordinal)
    if (entry?.type === 'reasoning') {
      entry.text = text
      // Keeps the time of the start; if there is none, the time of the end serves for both.
      entry.time = { created: entry.time?.created ?? at, completed: at }
    }
    state.openTexts.delete(textKey(assistantMessageID, 'reasoning', ordinal))
  },

  'session.tool.input.started': (state, { assistantMessageID, id, name }, { at }) => {
    findAssistant(state, assistantMessageID)?.content.push({
      type: 'tool',
      id,
      name,
      state: { status: 'streaming', input: '' },
      time: { created: at },
    })
  },
  'session.tool.input.delta': (state, { assistantMessageID, id, delta }) => {
    const call = findTool(state, assistantMessageID, id)
    // Only while the call is streaming is its input a string that can grow. Pieces that come later
    // are ignored.
    if (call?.state.status === 'streaming') call.state.input += delta
  },
  'session.tool.input.ended': (state, { assistantMessageID, id, text }) => {
    const call = findTool(state, assistantMessageID, id)
    if (call?.state.status === 'streaming') call.state.input = text
  },
  'session.tool.called': (state, { assistantMessageID, id, input, executed }, { at }) => {
    const call = findTool(state, assistantMessageID, id)
    if (!call) return
    // The input from this event replaces the streamed text. From here on the state is `running`,
    // with empty metadata until progress is reported.
    Object.assign(call, { executed, state: { status: 'running', input, metadata: {} } })
    call.time = { ...call.time, ran: at }
  },
  'session.tool.progress': (state, { assistantMessageID, id, metadata }) => {
    const call = findTool(state, assistantMessageID, id)
    // New metadata replaces the old as a whole, so each report of progress has to be complete.
    if (call?.state.status === 'running') call.state = { ...call.state, metadata }
  },
  'session.tool.success': (state, data, { at }) => {
    const { content, metadata } = data
    endTool(state, data, at, (input) => ({ status: 'completed', input, content, ...(metadata && { metadata }) }))
  },
  'session.tool.failed': (state, data, { at }) => {
    const { content, metadata, error } = data
    endTool(state, data, at, (input) => ({ status: 'error', input, error, ...(content && { content }), ...(metadata && { metadata }) }))
  },

  'session.compaction.started': (state, { reason, inputID }, { messageID, at }) => {
    // With an `inputID` the message takes over that id; without one it gets the id of the event,
    // as other messages do.
    const id = inputID ?? messageID
    state.messages.push({ type: 'compaction', id, time: { created: at }, status: 'running', reason, summary: '' })
  },
  'session.compaction.delta': (state, { text }) => {
    const message = runningCompaction(state)
    // The pieces gather here only while the compaction runs; its end puts the full text in their
    // place.
    if (message) message.summary += text
  },
  'session.compaction.ended': (state, { reason, text }) =>
    replaceCompaction(state, ({ id, time }) => ({ type: 'compaction', id, time, status: 'completed', reason, summary: text })),
  'session.compaction.failed': (state, { reason, error }) =>
    replaceCompaction(state, ({ id, time }) => ({ type: 'compaction', id, time, status: 'failed', reason, error })),

  'session.revert.staged': (state, { revert }) => patchInfo(state, { revert }),
  'session.revert.cleared': dropRevert,
  'session.revert.committed': (state, { to }) => {
    const cut = state.messages.findIndex((message) => message.id === to)
    // The named message goes too: if it stands at 3, only 0 to 2 stay. An unknown id gives -1,
    // which must not become the length, as that would throw.
    if (cut >= 0) state.messages.length = cut
    dropRevert(state)
  },
}

function base({ messageID, at }: Moment) {
  return { id: messageID, time: { created: at } }
}

function patchInfo(state: SessionState, patch: Partial<SessionInfo>): void {
  // Makes a new object rather than writing into the old one, so whoever holds the former `info`
  // does not see its fields change.
  state.info = { ...state.info, ...patch }
}

function patchTime(state: SessionState, patch: Partial<SessionInfo['time']>): void {
  // Merges inside `time`. Handing a partial `time` to `patchInfo` directly would drop the other
  // times.
  patchInfo(state, { time: { ...state.info.time, ...patch } })
}

function touch(state: SessionState, at: number): void {
  patchTime(state, { updated: at })
}

/** `isMarked`: a message tells of the end. */
function endExecution(
  state: SessionState,
  end: Pick<SessionMessageIdle, 'outcome' | 'error'>,
  moment: Moment,
  { isMarked = true } = {},
): void {
  state.executing = false
  patchInfo(state, { outcome: end.outcome })
  // `idle` is also the limit that `session.viewed` keeps to.
  patchTime(state, { updated: moment.at, idle: moment.at })
  if (isMarked) state.messages.push({ type: 'idle', ...base(moment), ...end })
}

function dropRevert(state: SessionState): void {
  // Leaves the key out altogether, instead of keeping it with the value undefined.
  const { revert: _dropped, ...rest } = state.info
  state.info = rest
}

function addUsage(state: SessionState, cost: number, tokens: TokenUsageInfo): void {
  // Adds up over all steps and separately recorded usage, each kind of token by itself.
  const sum = state.info.tokens
  patchInfo(state, {
    cost: state.info.cost + cost,
    tokens: {
      input: sum.input + tokens.input,
      output: sum.output + tokens.output,
      reasoning: sum.reasoning + tokens.reasoning,
      cache: { read: sum.cache.read + tokens.cache.read, write: sum.cache.write + tokens.cache.write },
    },
  })
}

function takeFromInbox(state: SessionState, inboxID: string): SessionInboxInfo | null {
  const item = state.inbox.find((entry) => entry.id === inboxID) ?? null
  // Compares the objects themselves. If the id was not found, `item` is null, which equals no
  // entry, and the inbox keeps all of them.
  state.inbox = state.inbox.filter((entry) => entry !== item)
  return item
}

/** The message an item becomes when it is delivered. Moves and compactions have events of their own for that. */
export function messageOfInboxItem(item: SessionInboxInfo, at: number): SessionMessageInfo | null {
  if (item.type === 'user') return { type: 'user', id: item.id, time: { created: at }, ...item.payload }
  if (item.type === 'synthetic') return { type: 'synthetic', id: item.id, time: { created: at }, ...item.payload }
  return null
}

/**
 * What the end and the failure of a step have in common. All but the id may be missing.
 */
type StepEnd = { assistantMessageID: string; cost?: number; tokens?: TokenUsageInfo; snapshot?: string; files?: string[] }

/**
 * Applies what both ways of ending a step share and hands back the message, so that the caller can
 * add its own fields; null if there is no such message.
 */
function endStep(state: SessionState, data: StepEnd, at: number): SessionMessageAssistant | null {
  const message = findAssistant(state, data.assistantMessageID)
  if (!message) return null
  message.time = { ...message.time, completed: at }
  if (data.cost !== undefined) message.cost = data.cost
  if (data.tokens) message.tokens = data.tokens
  if (data.snapshot || data.files) {
    // Spreads the old snapshot first, so that the `start` recorded with the step stays beside the
    // new `end`.
    message.snapshot = { ...message.snapshot, ...(data.snapshot && { end: data.snapshot }), ...(data.files && { files: data.files }) }
  }
  // A retry that was announced is settled once the step has ended, well or badly.
  delete message.retry
  return message
}

type ToolState = SessionMessageAssistantTool['state']
/**
 * The input of a call that is no longer streaming; while it streams, the input is only a piece of
 * text.
 */
type ToolInput = Exclude<ToolState, { status: 'streaming' }>['input']

/**
 * Brings a call to its final state for success and failure alike. The caller passes a function
 * that builds this state, because the input has to be carried over from the state before it.
 */
function endTool(
  state: SessionState,
  data: { assistantMessageID: string; id: string; executed: boolean },
  at: number,
  finished: (input: ToolInput) => ToolState,
): void {
  const call = findTool(state, data.assistantMessageID, data.id)
  if (!call) return
  // A call can end while its input is still arriving, for instance when a run is broken off. The
  // unfinished text is no usable input, so an empty object stands there.
  call.state = finished(call.state.status === 'streaming' ? {} : call.state.input)
  call.executed = data.executed
  call.time = { ...call.time, completed: at }
}

export function textKey(messageID: string, kind: 'text' | 'reasoning', ordinal: number): string {
  // The second reasoning of `m1` gets `m1:reasoning:1`. Start, end and `closeTexts` have to build
  // the key alike, or an open text would not be recognised.
  return `${messageID}:${kind}:${ordinal}`
}

/** Texts are numbered within their kind. */
function findText(state: SessionState, messageID: string, kind: 'text' | 'reasoning', ordinal: number) {
  let count = 0
  for (const entry of findAssistant(state, messageID)?.content ?? []) {
    // The count goes up only for entries of the right kind, as `&&` stops before it otherwise. In
    // text, tool, text the ordinal 1 means the third entry.
    if (entry.type === kind && count++ === ordinal) return entry
  }
  return null
}

function replaceCompaction(state: SessionState, replace: (running: SessionMessageCompaction) => SessionMessageCompaction): void {
  const running = runningCompaction(state)
  // Puts a new message in the same place, so nothing that belongs only to the running state is
  // left over. Without a running compaction nothing happens.
  if (running) state.messages = state.messages.map((message) => (message === running ? replace(running) : message))
}
