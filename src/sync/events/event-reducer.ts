/*
 * Brings the held sessions, messages, parts, statuses and requests of a folder up to date, one
 * event at a time. `applyDirectoryEvent` picks a handler by event type; the handler looks up the
 * record, works out its next version and reports no change if that equals what is held. Events may
 * come late, twice or before the record they are about, so handlers compare with the held copy and
 * may ask for the session's messages to be read again. Before each call the caller has to copy the
 * fields that `fieldsOfEvent` names. Texts that still stream have their bookkeeping in
 * `streamedTexts`, which part and message handlers keep in step.
 */
import { definedOnly } from '../../lib/defined-only'
import type { MessagePatch, OpenCodeEvent } from '../../runtime/opencode/events'
import type {
  CompactionMessage,
  FormRequest,
  MessageRecord,
  PartRecord,
  PermissionRequest,
  SessionStatus,
} from '../../runtime/opencode/records'
import type { ChildStoreState } from '../directories/child-store'
import type { EventProperties } from './event-followers'
import { findMessageIndex, findRevertPoint, sortedSearch } from '../messages/message-order'
import { keepOwnFile, mergeUpdatedPart } from '../messages/merge-parts'
import { applyMessagePatch, applySessionPatch, applyToolTransition } from './record-patches'
import { isSameContent, keepIfSame, withoutKeys } from '../same-content'
import { keepLoose, streamedText, takeDelta, withoutStreamedText, withoutTextsOfMessage, withStreamedText } from './streamed-text'
import { findToldPart, placeToldPart } from './told-parts'

/** Something that an event is about is not held: the session's newest messages have to be read again. */
export type MaterializationRequest = {
  reason:
    | 'missing-owning-message'
    | 'orphan-delta'
    | 'missing-delta-part'
    | 'empty-assistant-message'
    | 'settled-running-tool'
    | 'child-session-idle'
    | 'child-session-discovered'
  sessionID: string
  messageID?: string
  partID?: string
}

/**
 * The object form is truthy even when its `changed` is false, so a caller has to look at `changed`
 * and not at the result itself. Both combinations occur: a part without its message is stored and
 * asks for a reading, a patch without its message only asks.
 */
type Result = boolean | { changed: boolean; materialization: MaterializationRequest }
type Properties<Type extends OpenCodeEvent['type']> = EventProperties<Type>

/**
 * Applies one event to a folder's state and tells whether it changed. `state` is changed in place: the caller hands over
 * a copy in which the fields that `fieldsOfEvent` names for this event are copies, too.
 */
export function applyDirectoryEvent(state: ChildStoreState, event: OpenCodeEvent): Result {
  switch (event.type) {
    case 'message.part.delta':
      return growPart(state, event.properties)
    case 'message.tool.transition':
      return advanceTool(state, event.properties)
    case 'message.part.updated':
      return updatePart(state, event.properties)
    case 'message.parts.replaced':
      return replaceParts(state, event.properties)
    case 'message.updated':
      return updateMessage(state, event.properties.info)
    case 'message.patched':
      return patchMessage(state, event.properties)
    case 'message.compaction.delta':
      return growCompaction(state, event.properties)
    case 'message.removed':
      return removeMessage(state, event.properties)

    case 'session.created':
      return addSession(state, event.properties)
    case 'session.patched':
      return patchSession(state, event.properties)
    case 'session.deleted':
      return deleteSession(state, event.properties.sessionID)
    case 'session.revert.committed':
      return commitRevert(state, event.properties)
    case 'session.status':
      return setStatus(state, event.properties.sessionID, event.properties.status)
    case 'session.idle':
    case 'session.error':
      // A run that ends and one that fails leave the same status; the error itself is not stored
      // here.
      return setStatus(state, event.properties.sessionID, { type: 'idle' })

    case 'permission.asked':
      return addRequest(state.permission, event.properties)
    case 'permission.replied':
      return removeRequest(state.permission, event.properties.sessionID, event.properties.requestID)
    case 'form.created':
      return addRequest(state.form, event.properties.form)
    case 'form.settled':
      return removeRequest(state.form, event.properties.sessionID, event.properties.formID)

    case 'vcs.branch.updated':
      return setBranch(state, event.properties.branch)
    default:
      return false
  }
}

type Field = keyof ChildStoreState
/**
 * `markSessionRevision` writes to one revision map and deletes from the other, so an event that
 * can reach it needs copies of both, besides the list of sessions.
 */
const changesOfSessions: readonly Field[] = ['session', 'sessionEventRevision', 'sessionDeletedRevision']
const nothing: readonly Field[] = []

/** The fields that each event changes in place. What is replaced as a whole needs no copy. */
const fieldsByEvent: { [Type in OpenCodeEvent['type']]?: readonly Field[] } = {
  'session.created': changesOfSessions,
  'session.patched': changesOfSessions,
  'session.deleted': changesOfSessions,
  'session.revert.committed': [...changesOfSessions, 'message'],
  'session.status': ['session_status'],
  'session.idle': ['session_status'],
  'session.error': ['session_status'],
  'message.updated': ['message'],
  'message.patched': ['message'],
  'message.compaction.delta': ['message'],
  'message.removed': ['message', 'part'],
  'message.part.updated': ['part'],
  'message.part.delta': ['part'],
  'message.tool.transition': ['part'],
  'message.parts.replaced': ['part'],
  'permission.asked': ['permission'],
  'permission.replied': ['permission'],
  'form.created': ['form'],
  'form.settled': ['form'],
}

/**
 * A handler that changes a further field in place has to be entered in the table above, or it
 * would write into the state from before the event. In the maps of messages, parts and requests
 * only the map itself is changed in place; the lists inside are replaced by new ones.
 */
export function fieldsOfEvent(type: OpenCodeEvent['type']): readonly Field[] {
  return fieldsByEvent[type] ?? nothing
}

// ---- sessions

/** Notes that an event changed the session or took it away, so that a listing from before does not undo it. */
export function markSessionRevision(state: ChildStoreState, sessionID: string, isRemoved: boolean): void {
  // One counter serves both maps, so their numbers can be compared across sessions. If it stood at
  // 7, a removal writes 8 among the deleted and takes the session out of the changed, so that an
  // id is never in both.
  state.sessionRevision += 1
  state.sessionListSource = 'live'
  const { sessionEventRevision: changed, sessionDeletedRevision: deleted } = state
  const [current, former] = isRemoved ? [deleted, changed] : [changed, deleted]
  current[sessionID] = state.sessionRevision
  delete former[sessionID]
}

function addSession(state: ChildStoreState, { info }: Properties<'session.created'>): boolean {
  const { found, index } = sortedSearch(state.session, info.id)
  if (found) {
    // In the merge below the held fields win and the event only fills in those that are absent.
    // The archive mark is the exception and follows the event, with null standing for "not
    // archived".
    const held = state.session[index]!
    // What is held is newer, but the server also tells this way that a session is back from the archive.
    const completed = applySessionPatch({ ...info, ...held }, { time: { archived: info.time.archived ?? null } })
    if (isSameContent(held, completed)) return false
    state.session[index] = completed
  } else {
    // When nothing is found, `index` is the place where the id belongs. Inserting there keeps the
    // list sorted, which each later `sortedSearch` relies on.
    state.session.splice(index, 0, info)
    // The total counts sessions without a parent only.
    if (!info.parentID) state.sessionTotal += 1
  }
  markSessionRevision(state, info.id, false)
  return true
}

function patchSession(state: ChildStoreState, { sessionID, patch }: Properties<'session.patched'>): boolean {
  const { found, index } = sortedSearch(state.session, sessionID)
  // A patch alone does not make a session, so one for an unknown id is dropped without asking for
  // anything.
  if (!found) return false
  const held = state.session[index]!
  const session = applySessionPatch(held, patch)
  // Only the step from not archived to archived takes the session out of the list. One that is
  // held although it was archived already is patched like any other.
  if (session.time.archived !== undefined && held.time.archived === undefined) {
    removeSession(state, sessionID)
    // The mark is set after the removal and in a new object, as this field is not among those
    // copied for the event. It stays until a status is told or the session is deleted.
    state.sessionStatusInvalidated = { ...state.sessionStatusInvalidated, [sessionID]: true }
    return true
  }
  if (isSameContent(held, session)) return false
  state.session[index] = session
  markSessionRevision(state, sessionID, false)
  return true
}

/**
 * Reports a change even for a session that is not held, since the revision has moved and the
 * deletion is noted in any case.
 */
function deleteSession(state: ChildStoreState, sessionID: string): true {
  removeSession(state, sessionID)
  forgetInvalidation(state, sessionID)
  return true
}

function removeSession(state: ChildStoreState, sessionID: string): void {
  const { found, index } = sortedSearch(state.session, sessionID)
  const [session] = found ? state.session.splice(index, 1) : []
  if (!session?.parentID) state.sessionTotal = Math.max(0, state.sessionTotal - 1)
  // Six maps are exchanged for new ones here, which is why the session events do not list them
  // among the fields to copy.
  Object.assign(state, dropSessionData(state, [sessionID]))
  markSessionRevision(state, sessionID, true)
}

/** The maps of a state without everything that belongs to these sessions. */
export function dropSessionData(
  state: ChildStoreState,
  sessionIDs: readonly string[],
): Pick<ChildStoreState, 'message' | 'wholeHistories' | 'part' | 'session_status' | 'permission' | 'form'> {
  // Parts are filed by message and not by session, so the ids have to be gathered while the
  // session's messages can still be looked up.
  const messageIDs = sessionIDs.flatMap((id) => (state.message[id] ?? []).map((message) => message.id))
  // Parts may have come without their message.
  const ownerless = Object.keys(state.part).filter((id) => sessionIDs.includes(state.part[id]![0]?.sessionID ?? ''))
  return {
    message: withoutKeys(state.message, sessionIDs),
    wholeHistories: withoutKeys(state.wholeHistories, sessionIDs),
    part: withoutKeys(state.part, [...messageIDs, ...ownerless]),
    session_status: withoutKeys(state.session_status, sessionIDs),
    permission: withoutKeys(state.permission, sessionIDs),
    form: withoutKeys(state.form, sessionIDs),
  }
}

/**
 * Drops the message `to` and all behind it, together with their parts, and then the session's
 * revert mark. With messages a, b, c, d and `to` = c the cut is 2: a and b stay. If `to` is not
 * found the messages stay as they are, but the mark still goes.
 */
function commitRevert(state: ChildStoreState, { sessionID, to }: Properties<'session.revert.committed'>): boolean {
  const { found, index } = sortedSearch(state.session, sessionID)
  const session = found ? state.session[index]! : undefined
  const messages = state.message[sessionID]
  let changed = false

  if (messages) {
    // The revert point is looked up through the session only while its mark names this very
    // message; otherwise the position of the message itself decides.
    const cut = session?.revert?.messageID === to ? findRevertPoint(state, sessionID, to) : findMessageIndex(messages, to)
    if (cut >= 0) {
      state.part = withoutKeys(
        state.part,
        messages.slice(cut).map(({ id }) => id),
      )
      state.message[sessionID] = messages.slice(0, cut)
      changed = true
    }
  }
  if (session?.revert) {
    // The key is left out rather than set to undefined, so the session looks like one that never
    // had a revert.
    const { revert: _committed, ...rest } = session
    state.session[index] = rest
    markSessionRevision(state, sessionID, false)
    changed = true
  }
  return changed
}

function setStatus(state: ChildStoreState, sessionID: string, status: SessionStatus): boolean {
  // This comes before the comparison because a told status settles the doubt even if it equals the
  // held one. Lifting the mark then counts as the change.
  const wasInvalid = forgetInvalidation(state, sessionID)
  if (isSameContent(state.session_status[sessionID], status)) return wasInvalid
  state.session_status[sessionID] = status
  return true
}

function forgetInvalidation(state: ChildStoreState, sessionID: string): boolean {
  const marks = state.sessionStatusInvalidated
  if (!marks?.[sessionID]) return false
  state.sessionStatusInvalidated = withoutKeys(marks, [sessionID])
  return true
}

// ---- messages

function updateMessage(state: ChildStoreState, info: MessageRecord): boolean {
  const list = state.message[info.sessionID]
  if (!list) {
    state.message[info.sessionID] = [info]
    return true
  }
  // This has to precede the search: the end of a compaction may take over the id of the held one,
  // and only with that id is it found and replaced instead of appended.
  const message = takePlaceOfRunningCompaction(list, info)
  const index = findMessageIndex(list, message.id)
  const held = list[index]
  // Late and repeated messages stop here, so the list keeps its identity when there is nothing
  // new.
  if (held && (isBehind(message, held) || isSameContent(held, message))) return false
  state.message[info.sessionID] = held ? list.with(index, message) : [...list, message]
  return true
}

/** The end of a compaction comes as a message of its own. */
function takePlaceOfRunningCompaction(messages: readonly MessageRecord[], info: MessageRecord): MessageRecord {
  if (info.role !== 'compaction' || info.status === 'running') return info
  const held = lastCompaction(messages)
  // A run that has ended is an earlier one, unless the same end was read before its event came.
  const isSame = held && (held.status === 'running' || (held.status === info.status && held.summary === info.summary))
  // Id and time stay those of the held message, so the entry keeps its place in the list; status,
  // summary and the other fields come from the event.
  return isSame ? { ...info, id: held.id, time: { ...held.time } } : info
}

function lastCompaction(messages: readonly MessageRecord[]): CompactionMessage | undefined {
  return messages.findLast((message) => message.role === 'compaction')
}

/** The event tells of a beginning whose end was read meanwhile. */
function isBehind(message: MessageRecord, held: MessageRecord): boolean {
  // Among compactions only "running" can be behind, and only against one that has ended. An end is
  // never held back here.
  if (message.role === 'compaction') return message.status === 'running' && held.role === 'compaction' && held.status !== 'running'
  // A copy that was closed on this side does not prove that the answer ended, so a message that is
  // still open may replace it.
  if (held.role === 'assistant' && held.closedLocally) return false
  return held.time.completed !== undefined && message.time.completed === undefined
}

function patchMessage(state: ChildStoreState, { sessionID, messageID, patch }: Properties<'message.patched'>): Result {
  const list = state.message[sessionID]
  const missing: Result = {
    changed: false,
    materialization: { reason: 'missing-owning-message', sessionID, messageID },
  }
  if (!list) return missing
  // An id such as `shell:x` is not looked up as a message id: it means the newest shell message
  // whose `shellID` is `x`. If there is none the patch is dropped, whereas any other unknown id
  // asks for a reading.
  const shellID = /^shell:(.+)$/.exec(messageID)?.[1]
  const index = shellID
    ? list.findLastIndex((message) => message.role === 'shell' && message.shellID === shellID)
    : findMessageIndex(list, messageID)
  const held = list[index]
  if (!held) return shellID ? false : missing
  // A completed message gets no more text, so the notes on its streamed texts are let go, even if
  // the patch turns out to change nothing else.
  if (patch.time?.completed !== undefined) state.streamedTexts = withoutTextsOfMessage(state.streamedTexts, messageID)
  const message = applyMessagePatch(held, patch)
  const isEntering = isDelivery(held, patch) && !isAnswered(list, index, patch)
  // Equal content is not enough to stop: a message that enters the conversation still has to move
  // unless it is last already.
  if (isSameContent(held, message) && (!isEntering || index === list.length - 1)) return false
  // With x, y, z held and y entering, the list becomes x, z, y. Any other patch leaves the message
  // at its index.
  state.message[sessionID] = isEntering ? [...list.toSpliced(index, 1), message] : list.with(index, message)
  return true
}

/** What waited until the agent had time for it enters the conversation now, behind all that came meanwhile. */
function isDelivery({ role }: MessageRecord, { time }: MessagePatch): boolean {
  // A patch that sets the creation time marks the delivery. Answers and shell messages are left
  // out, so they keep their place whatever time is patched.
  return time?.created !== undefined && role !== 'assistant' && role !== 'shell'
}

/** The message was read in its place meanwhile, and the event only comes late. */
function isAnswered(list: readonly MessageRecord[], index: number, { time }: MessagePatch): boolean {
  // Both signs are needed. If the held message and the patch both say 5 and an answer stands
  // behind it, the message stays; moving it would put the question after its answer.
  return list[index]!.time.created === time?.created && list.some(({ role }, place) => place > index && role === 'assistant')
}

function growCompaction(state: ChildStoreState, { sessionID, delta }: Properties<'message.compaction.delta'>): boolean {
  const list = state.message[sessionID]
  const message = list && lastCompaction(list)
  // A delta that comes after the end is dropped, as the summary of an ended compaction is whole
  // and would otherwise get the words twice.
  if (!list || message?.status !== 'running' || !delta) return false
  state.message[sessionID] = list.with(list.indexOf(message), { ...message, summary: message.summary + delta })
  return true
}

function removeMessage(state: ChildStoreState, { sessionID, messageID }: Properties<'message.removed'>): true {
  const list = state.message[sessionID]
  if (list?.some(({ id }) => id === messageID)) state.message[sessionID] = list.filter(({ id }) => id !== messageID)
  // Parts can be held without their message, so they are deleted whether or not the list had it.
  delete state.part[messageID]
  return true
}

// ---- parts

function isHeld(state: ChildStoreState, sessionID: string, messageID: string): boolean {
  const list = state.message[sessionID]
  return list !== undefined && findMessageIndex(list, messageID) >= 0
}

function updatePart(state: ChildStoreState, { sessionID, part: told, startedAt }: Properties<'message.part.updated'>): Result {
  const { messageID } = told
  const parts = state.part[messageID] ?? []
  const isMessageHeld = isHeld(state, sessionID, messageID)
  const { index, part } = placeToldPart(parts, told, { isWhole: isMessageHeld, startedAt })
  // The id comes from the placed part and not from the told one, so that `streamedTexts` and the
  // list of parts use the same key.
  const partID = part.id
  const held = parts[index]
  const merged = held ? mergeUpdatedPart(held, part) : { part, ahead: '' }
  // `mergeUpdatedPart` hands back the held object itself when the event adds nothing, so comparing
  // identity is enough. Text that is ahead still has to be noted below.
  if (held && merged.part === held && !merged.ahead) return false

  state.part[messageID] = held ? parts.with(index, merged.part) : [...parts, merged.part]
  state.streamedTexts = merged.ahead
    ? { ...state.streamedTexts, [partID]: { messageID, ahead: merged.ahead } }
    : withoutStreamedText(state.streamedTexts, partID)
  // The part is stored even if its message is unknown, so nothing is lost until the message has
  // been read.
  if (isMessageHeld) return true
  return { changed: true, materialization: { reason: 'missing-owning-message', sessionID, messageID, partID } }
}

function replaceParts(state: ChildStoreState, properties: Properties<'message.parts.replaced'>): Result {
  const { sessionID, messageID } = properties
  const held = state.part[messageID]
  // The event decides which parts remain and in what order. The held part of the same id is only
  // passed along for the file it may own.
  const parts = properties.parts.map((part) =>
    keepOwnFile(
      held?.find(({ id }) => id === part.id),
      part,
    ),
  )
  if (isSameContent(held, parts)) return false
  state.part[messageID] = parts
  if (isHeld(state, sessionID, messageID)) return true
  return { changed: true, materialization: { reason: 'missing-owning-message', sessionID, messageID } }
}

function growPart(state: ChildStoreState, properties: Properties<'message.part.delta'>): Result {
  const { messageID, field, delta } = properties
  const parts = state.part[messageID]
  const index = parts ? findToldPart(parts, properties.partID) : -1
  const part = parts?.[index]
  const partID = part?.id ?? properties.partID
  // Once some text of a part is kept loose, later deltas have to join it even if the part is held
  // by now; added to the part directly, they would overtake the earlier ones.
  if (!parts || !part || state.streamedTexts[partID]?.loose !== undefined) {
    state.streamedTexts = keepLoose(state.streamedTexts, messageID, partID, delta)
    return part ? true : { changed: true, materialization: missingPart(parts, properties) }
  }
  // A text whose end is known was read as a whole: its last events only come late.
  const text = streamedText(part)
  // The field has to suit the part: `raw` goes with a tool and any other field with the rest. A
  // `raw` delta for a text part, or a `text` delta for a tool, is dropped.
  if (text === null || (field === 'raw') !== (part.type === 'tool')) return false
  // `takeDelta` decides how much of the delta is appended, so its `addition` and its `texts`
  // belong together and both have to be stored.
  const { addition, texts } = takeDelta(state.streamedTexts, partID, delta)
  state.streamedTexts = texts
  state.part[messageID] = parts.with(index, withStreamedText(part, text + addition))
  return true
}

function missingPart(
  parts: readonly PartRecord[] | undefined,
  { sessionID, messageID, partID }: { sessionID: string; messageID: string; partID: string },
): MaterializationRequest {
  // An `orphan-delta` has no list of parts for its message at all; with `missing-delta-part` there
  // is a list, but not the part that is needed.
  return { reason: parts ? 'missing-delta-part' : 'orphan-delta', sessionID, messageID, partID }
}

function advanceTool(state: ChildStoreState, properties: Properties<'message.tool.transition'>): Result {
  const { messageID, partID, transition } = properties
  const parts = state.part[messageID]
  const index = parts ? findToldPart(parts, partID, transition.kind) : -1
  const part = parts?.[index]
  if (!parts || part?.type !== 'tool') return { changed: false, materialization: missingPart(parts, properties) }
  const next = applyToolTransition(part, transition)
  // The same object back means that the transition changed nothing.
  if (next === part) return false
  // Past "pending" the input no longer streams in, so its notes are dropped.
  if (next.state.status !== 'pending') state.streamedTexts = withoutStreamedText(state.streamedTexts, part.id)
  state.part[messageID] = parts.with(index, next)
  return true
}

// ---- requests to the user and the rest

type Request = PermissionRequest | FormRequest

function addRequest<Kind extends Request>(requests: Record<string, Kind[]>, request: Kind): true {
  const list = [...(requests[request.sessionID] ?? [])]
  const { found, index } = sortedSearch(list, request.id)
  // Replaces or inserts, depending on the count to delete: b added to a, c goes in at index 1 with
  // nothing deleted, and b told again replaces the one there. `keepIfSame` runs before the splice,
  // so it still sees the entry held at that index.
  list.splice(index, found ? 1 : 0, keepIfSame(list[index], request))
  requests[request.sessionID] = list
  return true
}

function removeRequest<Kind extends Request>(requests: Record<string, Kind[]>, sessionID: string, requestID: string): boolean {
  const list = requests[sessionID]
  if (!list?.some(({ id }) => id === requestID)) return false
  // The last request to go leaves an empty list under the session, not a missing key.
  requests[sessionID] = list.filter(({ id }) => id !== requestID)
  return true
}

function setBranch(state: ChildStoreState, branch: string | undefined): boolean {
  // Also covers the case that no branch is known and none is told. Otherwise `vcs` is replaced as
  // a whole, so its event needs no copied field.
  if (state.vcs?.branch === branch) return false
  state.vcs = definedOnly({ ...state.vcs, branch })
  return true
}
