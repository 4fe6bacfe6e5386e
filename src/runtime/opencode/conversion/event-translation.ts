/*
 * Turns one payload of OpenCode's message stream into zero or more application events.
 * `unwrapOpenCodePayload` settles the folder, looks up the payload's type in a map built from
 * `table`, and runs the translation it finds. The translations hold no state between calls: they
 * derive ids of messages and parts from the event itself, so later events reach what earlier ones
 * created. Some send a whole message or part, others a patch or a transition. Whole messages go
 * through the converter for the history, while streamed text only takes the short path of the
 * delta entries.
 */
import type { SessionInboxItem, SessionMessageInfo, V2Event } from '@opencode/client'
import type { StreamPayload } from '../../../contract/opencode'
import { definedOnly } from '../../../lib/defined-only'
import { messageIdOfEvent } from '../../../lib/message-id'
import {
  type CatalogKind,
  type MessagePatch,
  type OpenCodeEvent,
  type SessionPatch,
  shellMessageReference,
  type ToolTransition,
} from '../events'
import type { SessionRecord } from '../records'
import { convertSessionMessage, convertUserContent, readExitCode } from './convert-message'
import { convertRunningShell } from './convert-records'
import { readHalt, readOutputFiles, readOutputText } from './convert-tool-call'
import { reasoningPartId, textPartId, toolPartId } from './part-ids'

// Turns OpenCode's events into the application's. While an answer streams this runs thousands of times a second, so
// nothing is checked here: the server passes on what OpenCode sent.

type EventType = V2Event['type']
/**
 * Picks the one member of the client's union with this type, so each table entry sees exactly the
 * data of its own event.
 */
type Sent<Type extends EventType> = Extract<V2Event, { type: Type }>
type Events = readonly OpenCodeEvent[]
type Translation<Type extends EventType> = (event: Sent<Type>) => Events

/**
 * One shared empty list for every event without a result. It is readonly because all callers get
 * the same array.
 */
const nothing: Events = []

/** What a payload of the message stream says, and for which folder. `frameDirectory` is the frame's, when it has one. */
export function unwrapOpenCodePayload(payload: StreamPayload, frameDirectory?: string): { directory: string; events: Events } {
  // A payload without `data` already is an application event and goes through as it came. `||`
  // rather than `??` lets an empty directory fall back to "global" too.
  if (!('data' in payload)) return { directory: frameDirectory || 'global', events: [payload as OpenCodeEvent] }
  const directory = frameDirectory || payload.location?.directory || 'global'
  // An unknown type gives an empty list, not an error, so a newer event cannot break the stream.
  // The directory is returned all the same.
  return { directory, events: translations.get(payload.type)?.(payload) ?? nothing }
}

// ---- pieces that several events share

type PropertiesOf<Type extends OpenCodeEvent['type']> = Extract<OpenCodeEvent, { type: Type }>['properties']

/**
 * The type parameter ties the properties to the event's name at each call. The cast is needed
 * because TypeScript cannot see that such a pair is a member of the union.
 */
function tell<Type extends OpenCodeEvent['type']>(type: Type, properties: PropertiesOf<Type>): OpenCodeEvent {
  return { type, properties } as OpenCodeEvent
}

/**
 * A patch names just the fields that change. To clear a field it has to carry null, as `revert`
 * and `subpath` do below.
 */
function patchSession(sessionID: string, patch: SessionPatch): OpenCodeEvent {
  return tell('session.patched', { sessionID, patch })
}

function patchMessage(sessionID: string, messageID: string, patch: MessagePatch): OpenCodeEvent {
  return tell('message.patched', { sessionID, messageID, patch })
}

/** Builds the message as the history will hold it and converts it the same way, so that both are equal. */
function updateMessage(sessionID: string, message: SessionMessageInfo): Events {
  // The conversion returns null for a kind of message it does not know, and then no event goes
  // out. Only the message itself is sent from here; its parts travel in events of their own.
  const converted = convertSessionMessage(message, sessionID)
  return converted ? [tell('message.updated', { info: converted.message })] : nothing
}

/**
 * For events that become a message without bringing a message id: the id is derived from the
 * event's id, so the same event gives the same message again.
 */
function messageOf(event: { id: string; created: number }) {
  return { id: messageIdOfEvent(event.id), time: { created: event.created } }
}

type StepData = { sessionID: string; assistantMessageID: string }

/**
 * Sends what happened to the call, not its new state. The state before is not known here, so the
 * receiver has to apply the transition to the part with this id.
 */
function changeTool({ sessionID, assistantMessageID, id }: StepData & { id: string }, transition: ToolTransition): Events {
  const properties = { sessionID, messageID: assistantMessageID, partID: toolPartId(id), transition }
  return [tell('message.tool.transition', properties)]
}

type StreamedKind = 'text' | 'reasoning'

/**
 * Start, delta and end must all arrive at the same id, or the text would grow in a part that
 * nobody started. For message "m" and ordinal 1 it is "m:text:1" or "m:reasoning:1".
 */
function streamedPartId(kind: StreamedKind, { assistantMessageID, ordinal }: StepData & { ordinal: number }): string {
  return kind === 'text' ? textPartId(assistantMessageID, ordinal) : reasoningPartId(assistantMessageID, ordinal)
}

/**
 * Returns the handler for one kind, so the choice is made once when the table is built. The part
 * starts with an empty text for the deltas to grow.
 */
function startStreamedPart(kind: StreamedKind) {
  return ({ data, created }: Sent<'session.text.started' | 'session.reasoning.started'>): Events => {
    const { sessionID, assistantMessageID: messageID } = data
    const part = { id: streamedPartId(kind, data), sessionID, messageID, type: kind, text: '', time: { start: created } }
    return [tell('message.part.updated', { sessionID, part })]
  }
}

function growStreamedPart(kind: StreamedKind) {
  return ({ data }: Sent<'session.text.delta' | 'session.reasoning.delta'>): Events => {
    const { sessionID, assistantMessageID: messageID, delta } = data
    return [tell('message.part.delta', { sessionID, messageID, partID: streamedPartId(kind, data), field: 'text', delta })]
  }
}

/**
 * The end brings the whole text, which replaces what the deltas added up to. Its `time` holds only
 * `end`, as this event does not know when the part started.
 */
function endStreamedPart(kind: StreamedKind) {
  return ({ data, created }: Sent<'session.text.ended' | 'session.reasoning.ended'>): Events => {
    const { sessionID, assistantMessageID: messageID, text } = data
    const part = { id: streamedPartId(kind, data), sessionID, messageID, type: kind, text, time: { end: created } }
    return [tell('message.part.updated', { sessionID, part })]
  }
}

/** The end of a step also ends the wait for its next attempt. */
function endStep({ data, created }: Sent<'session.step.ended' | 'session.step.failed'>, patch: MessagePatch): Events {
  const { cost, tokens, snapshot: end, files } = data
  // Without an end and without files there is no snapshot at all, rather than an empty object. The
  // snapshot's start went out earlier, with "session.step.started".
  const snapshot = end || files ? definedOnly({ end, files }) : undefined
  // `retry` is null and not left out: a patch without the field would leave the attempt standing
  // that "session.retry.scheduled" wrote.
  const facts = definedOnly({ ...patch, cost, tokens, snapshot, retry: null, time: { completed: created } })
  return [patchMessage(data.sessionID, data.assistantMessageID, facts)]
}

/**
 * `message.id` is the inbox id. Delivery and cancellation name the message by that same id, so
 * they find what was enqueued here.
 */
function enqueue(sessionID: string, item: SessionInboxItem, message: { id: string; time: { created: number } }): Events {
  if (item.type === 'synthetic') return updateMessage(sessionID, { ...message, type: 'synthetic', ...item.payload })
  if (item.type !== 'user') return nothing
  const scope = { sessionID, messageID: message.id }
  const parts = convertUserContent(item.payload, { ...scope, created: message.time.created })
  // The message goes first, then its parts, so that the parts have a message to belong to. They
  // replace the whole list, so repeating the event adds no duplicates.
  return [...updateMessage(sessionID, { ...message, type: 'user', ...item.payload }), tell('message.parts.replaced', { ...scope, parts })]
}

/**
 * The event carries no usage, so cost and tokens start at zero until "session.usage.updated" or a
 * later patch brings numbers. `updated` begins equal to `created`.
 */
function startSession({ data, created }: Sent<'session.created'>): SessionRecord {
  const { sessionID: id, title, location, projectID, parentID, subpath, agent, model } = data
  return definedOnly({
    id,
    parentID,
    title: title ?? '',
    directory: location.directory,
    projectID,
    subpath,
    agent,
    model,
    cost: 0,
    tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
    time: { created, updated: created },
  })
}

type RunEvent = Sent<'session.execution.succeeded' | 'session.execution.failed' | 'session.execution.interrupted'>

/**
 * Both times come from the event: one created at 500 gives `updated` 500 and `idle` 500.
 * "session.viewed" later hands back an idle time as `viewed`, not the moment of viewing, so the
 * two can be compared.
 */
function finishRun({ data, created }: RunEvent, outcome: SessionRecord['outcome']): OpenCodeEvent {
  return patchSession(data.sessionID, { outcome, time: { updated: created, idle: created } })
}

function setStatus(sessionID: string, status: Sent<'session.status'>['data']['status']): OpenCodeEvent {
  return tell('session.status', { sessionID, status })
}

/**
 * Replies and cancellations both end the form, so they share this handler. Only `id` is renamed to
 * `formID`; the other fields pass through.
 */
function settleForm({ data: { id, ...settled } }: Sent<'form.replied' | 'form.cancelled'>): Events {
  return [tell('form.settled', { ...settled, formID: id })]
}

/**
 * The list is built once per table entry and returned for each event, so nothing may change it. It
 * only says which catalog is out of date, not what is in it. Several events can share a kind:
 * "worktree.updated" gives "project", and "integration.updated" gives "provider".
 */
function catalogChange(kind: CatalogKind): () => Events {
  const events: Events = [tell('catalog.updated', { kind })]
  return () => events
}

// ---- the table

/** Events without an entry mean nothing to the application. */
const table: { [Type in EventType]?: Translation<Type> } = {
  'session.text.delta': growStreamedPart('text'),
  'session.reasoning.delta': growStreamedPart('reasoning'),
  'session.tool.input.delta': ({ data: { sessionID, assistantMessageID: messageID, id, delta } }) => {
    // Tool input arrives as pieces of text and grows `raw`, which "session.tool.input.started" set
    // to an empty string. It is not parsed on the way.
    return [tell('message.part.delta', { sessionID, messageID, partID: toolPartId(id), field: 'raw', delta })]
  },

  // Sessions
  'session.created': (event) => [tell('session.created', { info: startSession(event) })],
  'session.forked': ({ data: { sessionID, parentID } }) => [tell('session.forked', { sessionID, parentID })],
  'session.deleted': ({ data: { sessionID } }) => [tell('session.deleted', { sessionID })],
  'session.renamed': ({ data: { sessionID, title } }) => [patchSession(sessionID, { title })],
  'session.archived': ({ created: archived, data: { sessionID } }) => [patchSession(sessionID, { time: { archived } })],
  'session.viewed': ({ data: { sessionID, idle } }) => [patchSession(sessionID, { time: { viewed: idle } })],
  'session.usage.updated': ({ data: { sessionID, cost, tokens } }) => [patchSession(sessionID, { cost, tokens })],
  'session.revert.staged': ({ created: at, data: { sessionID, revert } }) => {
    // The patch changes the session's record; the second event also says when the revert was
    // written.
    return [patchSession(sessionID, { revert }), tell('session.revert.written', { sessionID, at, revert })]
  },
  'session.revert.cleared': ({ created: at, data: { sessionID } }) => {
    // Null in both events removes the revert. Leaving the field out of the patch would keep the
    // old one.
    return [patchSession(sessionID, { revert: null }), tell('session.revert.written', { sessionID, at, revert: null })]
  },
  'session.revert.committed': ({ data: { sessionID, to } }) => [tell('session.revert.committed', { sessionID, to })],
  'session.agent.selected': (event) => {
    // A switch changes two things: the session's current agent, and the conversation, which gets a
    // message naming the new and the previous one. The model and the location below work the same
    // way.
    const { sessionID, agent, previous } = event.data
    return [
      patchSession(sessionID, { agent }),
      ...updateMessage(sessionID, { ...messageOf(event), type: 'agent-switched', agent, previous }),
    ]
  },
  'session.model.selected': (event) => {
    const { sessionID, model, previous } = event.data
    return [
      patchSession(sessionID, { model }),
      ...updateMessage(sessionID, { ...messageOf(event), type: 'model-switched', model, previous }),
    ]
  },
  'session.moved': (event) => {
    const { sessionID, location, projectID, subpath } = event.data
    // A new place may have no subpath. The null then clears the one of the old place, which would
    // otherwise stay beside the new directory.
    return [
      patchSession(sessionID, { directory: location.directory, projectID, subpath: subpath ?? null }),
      ...updateMessage(sessionID, { ...messageOf(event), type: 'location-switched', location }),
    ]
  },

  // Runs. OpenCode's own "session.idle" says less than how the run ended, so it has no entry.
  'session.execution.started': ({ data: { sessionID }, created }) => [
    patchSession(sessionID, { time: { updated: created } }),
    setStatus(sessionID, { type: 'busy' }),
  ],
  'session.execution.succeeded': (event) => [finishRun(event, 'succeeded'), tell('session.idle', { sessionID: event.data.sessionID })],
  'session.execution.failed': (event) => [
    finishRun(event, 'failed'),
    tell('session.error', { sessionID: event.data.sessionID, error: event.data.error }),
  ],
  'session.execution.interrupted': (event) => {
    const { sessionID, reason } = event.data
    // On a shutdown the session is not patched, so its outcome, `updated` and `idle` stay as they
    // were. Only the idle event goes out, marked with `isShutdown`.
    if (reason === 'shutdown') return [tell('session.idle', { sessionID, outcome: 'interrupted', isShutdown: true })]
    return [finishRun(event, 'interrupted'), tell('session.idle', { sessionID, outcome: 'interrupted' })]
  },
  'session.status': ({ data: { sessionID, status } }) => [setStatus(sessionID, status)],
  'session.retry.scheduled': ({ data: { sessionID, assistantMessageID, attempt, at, error } }) => [
    patchMessage(sessionID, assistantMessageID, { retry: { attempt, at, error } }),
    setStatus(sessionID, { type: 'retry', attempt, message: error.message, next: at }),
  ],

  // Messages
  'session.inbox.enqueued': ({ data: { sessionID, inboxID, item }, created }) => {
    return enqueue(sessionID, item, { id: inboxID, time: { created } })
  },
  'session.inbox.delivered': ({ data: { sessionID, inboxID }, created }) => [patchMessage(sessionID, inboxID, { time: { created } })],
  'session.inbox.cancelled': ({ data: { sessionID, inboxID } }) => [tell('message.removed', { sessionID, messageID: inboxID })],
  'session.synthetic': (event) => {
    const { sessionID, text, description, metadata } = event.data
    return updateMessage(sessionID, { ...messageOf(event), type: 'synthetic', text, description, metadata })
  },
  'session.skill.activated': (event) => {
    // The event's `id` names the skill, not the message, so it is renamed. Spread in as `id`, it
    // would overwrite the one from `messageOf`.
    const { sessionID, id: skill, name, text } = event.data
    return updateMessage(sessionID, { ...messageOf(event), type: 'skill', skill, name, text })
  },
  'session.instructions.updated': (event) => {
    const { sessionID, text, delta } = event.data
    // Lists the keys that changed: a delta with the keys "a" and "b" reads "Instructions updated:
    // a, b".
    const description = `Instructions updated: ${Object.keys(delta).join(', ')}`
    // Only a missing text gives no message; an empty one still does.
    return text === undefined ? nothing : updateMessage(sessionID, { ...messageOf(event), type: 'system', text, description })
  },
  'session.shell.started': (event) => {
    const { id: shellID, command, status } = event.data.shell
    return updateMessage(event.data.sessionID, { ...messageOf(event), type: 'shell', shellID, command, status })
  },
  'session.shell.ended': ({ data: { sessionID, shell, output }, created }) => {
    const { signal } = shell as { signal?: string }
    const end = definedOnly({ status: shell.status, exit: readExitCode(shell.exit), signal, output })
    // The event that ends a shell has another id than the one that started it, so the message's id
    // cannot be derived here. The reference made from the shell's id stands in for it.
    return [patchMessage(sessionID, shellMessageReference(shell.id), { time: { completed: created }, shell: end })]
  },
  'session.compaction.started': (event) => {
    const { sessionID, reason, inputID } = event.data
    const { id, time } = messageOf(event)
    // With an `inputID`, start and failure give the same message id, so a failed compaction takes
    // the place of the running one. The empty summary is what "session.compaction.delta" adds to.
    return updateMessage(sessionID, { id: inputID ?? id, time, type: 'compaction', status: 'running', reason, summary: '' })
  },
  'session.compaction.delta': ({ data: { sessionID, text } }) => [tell('message.compaction.delta', { sessionID, delta: text })],
  'session.compaction.ended': (event) => {
    const { sessionID, reason, text: summary, cost, tokens } = event.data
    return updateMessage(sessionID, { ...messageOf(event), type: 'compaction', status: 'completed', reason, summary, cost, tokens })
  },
  'session.compaction.failed': (event) => {
    const { sessionID, reason, error, inputID, cost, tokens } = event.data
    const { id, time } = messageOf(event)
    // No summary is passed on. The conversion fills in an empty one for a failed compaction.
    return updateMessage(sessionID, { id: inputID ?? id, time, type: 'compaction', status: 'failed', reason, error, cost, tokens })
  },

  // Steps: one assistant message each
  'session.step.started': ({ data }) => {
    // The message's time is the step's own `started`, not the event's `created`. `content` stays
    // empty below because texts, thoughts and tool calls follow as parts.
    const { sessionID, assistantMessageID: id, agent, model, snapshot: start, started: created } = data
    const snapshot = start === undefined ? undefined : { start }
    return [
      ...updateMessage(sessionID, { id, time: { created }, type: 'assistant', agent, model, snapshot, content: [] }),
      setStatus(sessionID, { type: 'busy' }),
    ]
  },
  'session.step.ended': (event) => endStep(event, { finish: event.data.finish }),
  'session.step.failed': (event) => endStep(event, { finish: event.data.finish ?? 'error', error: event.data.error }),
  'session.text.started': startStreamedPart('text'),
  'session.text.ended': endStreamedPart('text'),
  'session.reasoning.started': startStreamedPart('reasoning'),
  'session.reasoning.ended': endStreamedPart('reasoning'),

  // Tool calls
  'session.tool.input.started': ({ data: { sessionID, assistantMessageID: messageID, id: callID, name: tool }, created }) => {
    const state = { status: 'pending' as const, input: {}, raw: '' }
    const part = { id: toolPartId(callID), sessionID, messageID, type: 'tool' as const, callID, tool, state }
    // A pending state has no times, so the moment goes beside the part as `startedAt`.
    return [tell('message.part.updated', { sessionID, part, startedAt: created })]
  },
  'session.tool.input.ended': ({ data }) => changeTool(data, { kind: 'input', raw: data.text }),
  'session.tool.called': ({ data, created }) => {
    // `start` is when the call was made, after its input was complete, so the time spent writing
    // the input does not count as running time.
    return changeTool(data, { kind: 'called', input: data.input, executed: data.executed, start: created })
  },
  'session.tool.progress': ({ data }) => changeTool(data, { kind: 'progress', metadata: data.metadata }),
  'session.tool.success': ({ data, created }) => {
    const { sessionID, assistantMessageID: messageID, id: callID, content, metadata, executed } = data
    // The tool's content is taken apart: files become attachments with ids made from session,
    // message and call, and text becomes `output` below, empty when there is none.
    const attachments = readOutputFiles(content, { sessionID, messageID, callID })
    return changeTool(
      data,
      definedOnly({
        kind: 'success',
        executed,
        output: readOutputText(content) ?? '',
        metadata,
        attachments,
        end: created,
      }),
    )
  },
  'session.tool.failed': ({ data, created }) => {
    const { content, metadata, executed, error } = data
    // Unlike a success, a failure gets no empty string as output: without text the field has no
    // value. `halt` tells a call that was refused or stopped from one that went wrong.
    return changeTool(
      data,
      definedOnly({
        kind: 'failed',
        executed,
        error: error.message,
        halt: readHalt(error),
        output: readOutputText(content),
        metadata,
        end: created,
      }),
    )
  },

  // Requests to the user
  'permission.asked': ({ data }) => [tell('permission.asked', data)],
  'permission.replied': ({ data: { sessionID, requestID } }) => [tell('permission.replied', { sessionID, requestID })],
  'form.created': ({ data: { form } }) => [tell('form.created', { form })],
  'form.replied': settleForm,
  'form.cancelled': settleForm,

  // Shells in the background
  'shell.created': ({ data: { info } }) => {
    // The conversion may give nothing for a shell, and then none is announced.
    const shell = convertRunningShell(info)
    return shell ? [tell('shell.started', { shell })] : nothing
  },
  'shell.exited': ({ data: { id: shellID, status, exit }, created }) => [
    tell('shell.ended', { shellID, end: definedOnly({ status, exit: readExitCode(exit) }), endedAt: created }),
  ],
  'shell.deleted': ({ data: { id: shellID }, created }) => [tell('shell.ended', { shellID, end: {}, endedAt: created })],

  // The folder and what there is to choose from
  'server.connected': () => [tell('server.connected', {})],
  'vcs.branch.updated': ({ data }) => [tell('vcs.branch.updated', data)],
  'mcp.status.changed': ({ data }) => [tell('mcp.status.changed', data)],
  'installation.update-available': ({ data }) => [tell('installation.update-available', data)],
  'agent.updated': catalogChange('agent'),
  'command.updated': catalogChange('command'),
  'skill.updated': catalogChange('skill'),
  'config.updated': catalogChange('config'),
  'websearch.updated': catalogChange('websearch'),
  'plugin.updated': catalogChange('plugin'),
  'provider.updated': catalogChange('provider'),
  'integration.updated': catalogChange('provider'),
  'model.updated': catalogChange('model'),
  'models-dev.refreshed': catalogChange('model'),
  'credential.updated': catalogChange('credential'),
  'credential.switched': catalogChange('credential'),
  'project.updated': catalogChange('project'),
  'worktree.updated': catalogChange('project'),
  'worktree.resolved': catalogChange('project'),
}

/**
 * A Map, unlike a plain object, finds no inherited names such as "constructor" when asked for an
 * unknown type. The cast drops the tie between type and event; it holds because the lookup uses
 * the payload's own type.
 */
const translations = new Map(Object.entries(table)) as ReadonlyMap<string, (event: V2Event) => Events>
