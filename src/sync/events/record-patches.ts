/*
 * Works out the next session record, message record or tool part from the held one and a change,
 * without touching the held one. In patches, undefined leaves a field as it is, and for fields
 * that can be cleared null removes it. Where a change does not apply, messages and tool parts come
 * back as the same object, so a comparison by identity sees no change.
 */
import { definedOnly } from '../../lib/defined-only'
import type { MessagePatch, SessionPatch, ToolTransition } from '../../runtime/opencode/events'
import type { MessageRecord, SessionRecord, ToolPart, ToolState } from '../../runtime/opencode/records'
import { compactFinishedToolOutput } from '../../runtime/opencode/tool-calls/finished-tool-output'
import { mergeSessionRecords, passOnStoredMark, patchesSinceStored } from '../session-records'

/**
 * subpath, revert and time are taken out because they need rules of their own; the other fields
 * simply replace the held ones. With a held subpath 'a', a patch without subpath keeps 'a', null
 * leaves it undefined and 'b' replaces it.
 */
export function applySessionPatch(session: SessionRecord, patch: SessionPatch): SessionRecord {
  const { time, subpath, revert, ...fields } = patch
  const { subpath: heldSubpath, revert: heldRevert, ...held } = session
  return passOnStoredMark(
    session,
    patch,
    definedOnly({
      ...held,
      ...definedOnly(fields),
      subpath: subpath === undefined ? heldSubpath : (subpath ?? undefined),
      revert: revert === undefined ? heldRevert : (revert ?? undefined),
      time: time ? patchSessionTime(session.time, time) : session.time,
    }),
  )
}

/** For a record that an event changed while the listing was on its way. It is the newer one, unless it began as a stored one. */
export function chooseOverListed(changed: SessionRecord, listed: SessionRecord): SessionRecord {
  // The patches are applied in order on top of the listed record, and an empty list of them
  // answers the listed record itself. Only when there is no such list are the two records merged.
  return patchesSinceStored(changed)?.reduce(applySessionPatch, listed) ?? mergeSessionRecords(changed, listed)
}

/**
 * With archived held as 50, a patch of only updated keeps the 50, while archived: null takes it
 * away.
 */
function patchSessionTime(held: SessionRecord['time'], patch: NonNullable<SessionPatch['time']>): SessionRecord['time'] {
  const { archived, ...times } = patch
  return definedOnly({ ...held, ...times, archived: archived === undefined ? held.archived : (archived ?? undefined) })
}

/** Answers the message itself when the patch is not about its kind. */
export function applyMessagePatch(message: MessageRecord, patch: MessagePatch): MessageRecord {
  const { time, finish, cost, tokens, error, snapshot, retry, shell } = patch
  if (message.role === 'assistant') {
    const { retry: heldRetry, closedLocally, error: heldError, ...held } = message
    // Either an error or a time of completion ends the message. If it was closed locally with an
    // error, a patch with completed: 80 and no error drops both the mark and that error; a patch
    // with only tokens keeps both.
    const isClosed = error !== undefined || time?.completed !== undefined
    // An end that this window made up gives way to the real one.
    const keptError = closedLocally && isClosed ? undefined : heldError
    return definedOnly({
      ...held,
      ...definedOnly({ finish, cost, tokens }),
      time: definedOnly({ ...held.time, ...time }),
      error: error ?? keptError,
      closedLocally: isClosed ? undefined : closedLocally,
      snapshot: snapshot ? { ...held.snapshot, ...snapshot } : held.snapshot,
      retry: retry === undefined ? heldRetry : (retry ?? undefined),
    })
  }
  if (message.role === 'shell') {
    // Of the times only the completion is taken over here; a patched creation time is ignored.
    const ended = time?.completed === undefined ? message.time : { ...message.time, completed: time.completed }
    return { ...message, time: ended, ...(shell && definedOnly(shell)) }
  }
  // For the remaining roles nothing but the creation time can change.
  return time?.created === undefined ? message : { ...message, time: { ...message.time, created: time.created } }
}

/** A call that has ended never changes again: the part itself is answered when the step comes too late. */
export function applyToolTransition(part: ToolPart, transition: ToolTransition): ToolPart {
  const { state } = part
  if (state.status === 'completed' || state.status === 'error') return part
  switch (transition.kind) {
    case 'input':
      // Input that arrives after the call has started is ignored, as a running state has no raw
      // text to replace.
      return state.status === 'pending' ? { ...part, state: { ...state, raw: transition.raw } } : part
    case 'called': {
      const { executed, input, start } = transition
      // The state is built anew, so the raw input collected while pending is dropped in favour of
      // the parsed one.
      return { ...part, executed, state: { status: 'running', input, time: { start } } }
    }
    case 'progress':
      // The new metadata replaces the old as a whole; nothing is merged.
      return state.status === 'running' ? { ...part, state: { ...state, metadata: transition.metadata } } : part
    default:
      return compactFinishedToolOutput({ ...part, executed: transition.executed, state: endTool(state, transition) })
  }
}

type Ending = Extract<ToolTransition, { kind: 'success' | 'failed' }>

/**
 * A call can end without ever having been seen running. Its start is then its end: with end 900
 * the times are 900 and 900, a duration of 0. Metadata gathered while running is kept unless the
 * ending brings its own.
 */
function endTool(state: Extract<ToolState, { status: 'pending' | 'running' }>, ending: Ending): ToolState {
  const running = state.status === 'running' ? state : null
  const shared = {
    input: state.input,
    output: ending.output,
    metadata: ending.metadata ?? running?.metadata,
    time: { start: running?.time.start ?? ending.end, end: ending.end },
  }
  return ending.kind === 'success'
    ? definedOnly({ ...shared, status: 'completed', output: ending.output, attachments: ending.attachments })
    : definedOnly({ ...shared, status: 'error', error: ending.error, halt: ending.halt })
}
