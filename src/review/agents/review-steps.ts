import { deriveMessageId } from '../../lib/message-id'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { hasGoalAhead } from '../../sessions/metadata/session-goal'
import { resolveSessionDirectory } from '../../sync/session-records'
import type { AutoReviewRun, ReviewEnd } from './auto-review-store'
import { hasEndMark, withoutEndMark } from './end-mark'

// The rules of a review. Whatever they send has an id that follows from what it answers, so it is harmless when several windows
// do the same, or one does it again after a reload.

/** Texts that go from one session to the other. */
export type ReviewMessage =
  | { kind: 'handoff-request' }
  /** Null: nobody has written a handoff. */
  | { kind: 'first-review'; handoff: string | null }
  | { kind: 'review'; text: string }
  | { kind: 'response'; text: string }

type Side = 'original' | 'review'

/** OpenCode takes each of them once. `note`: for what goes along with the message. */
export type MessageIds = { message: string; note: string }

/** What a run sees and does. Everything may reject; then the step is taken again later. */
export type ReviewWorld = {
  /** Asks anew, as another window may have ended the run. */
  isRunning(run: AutoReviewRun): boolean
  /** Does nothing when another window was quicker. */
  change(run: AutoReviewRun, change: Partial<AutoReviewRun>): void
  /** Null: there is no such session, or it is in the archive. */
  readSession(sessionId: string): Promise<SessionRecord | null>
  /** The session, or one that works for it. */
  isAtWork(sessionId: string): Promise<boolean>
  /** The message with this id and all that follow it: none while it waits for its turn. Null: the session doesn't have it. */
  readSince(sessionId: string, messageId: string): Promise<MessageWithParts[] | null>
  /** Makes the reviewing session where there is none yet. */
  prepareReviewer(run: AutoReviewRun): Promise<void>
  /** Deletes the reviewing session if nobody has written anything there. */
  discardReviewer(run: AutoReviewRun): Promise<void>
  send(run: AutoReviewRun, to: Side, ids: MessageIds, message: ReviewMessage): Promise<void>
  /** Whether the user has stopped the run. */
  wasStopped(run: AutoReviewRun): boolean
  /** Ends the turn of a session. */
  interrupt(sessionId: string): void
}

/** "again": something has changed, so there may be more to do at once. */
export type StepResult = 'wait' | 'again'

/** One of them works on files that the other doesn't read once it has moved to another folder. */
const isInPlace = ({ directory }: AutoReviewRun, session: SessionRecord | null): session is SessionRecord =>
  session !== null && resolveSessionDirectory(session) === directory

function endWithout(run: AutoReviewRun, world: ReviewWorld, session: SessionRecord | null): StepResult {
  world.change(run, { status: 'stopped', reason: session ? 'moved' : 'gone' })
  return 'again'
}

const sessionOf = (run: AutoReviewRun, side: Side) => (side === 'original' ? run.originalSessionID : run.reviewSessionID)

/** For a run that goes on. */
export async function takeStep(run: AutoReviewRun, world: ReviewWorld): Promise<StepResult> {
  if (run.phase === 'waiting_to_start') {
    const isAtWork = await world.isAtWork(run.originalSessionID)
    const session = await world.readSession(run.originalSessionID)
    if (!isInPlace(run, session)) return endWithout(run, world, session)
    // Before the reviewer begins, the work has to be done.
    if (isAtWork || hasGoalAhead(session)) {
      if (!run.awaitsWork) world.change(run, { awaitsWork: true })
      return 'wait'
    }
    if (run.awaitsWork && session.outcome === 'interrupted') {
      world.change(run, { status: 'stopped', reason: 'interrupted' })
      return 'again'
    }
    const first: ReviewMessage = run.generateHandoff ? { kind: 'handoff-request' } : { kind: 'first-review', handoff: null }
    const asked = run.lastPrompts.original
    const since = asked ? await world.readSince(run.originalSessionID, asked) : null
    // What has been written until now is a part of the work.
    const original = since?.findLast(({ info }) => info.role === 'user')?.info.id ?? asked
    return pass({ ...run, lastPrompts: { ...run.lastPrompts, original } }, world, first, { id: run.id, time: run.startedAt })
  }

  const side = run.phase === 'waiting_for_reviewer' ? 'review' : 'original'
  const answer = await readAnswer(run, world, side)
  if (answer === 'none') return 'wait'
  if ('reason' in answer || 'error' in answer) {
    world.change(run, { status: 'error' in answer ? 'error' : 'stopped', ...answer })
    return 'again'
  }
  const { text } = answer
  if (run.phase === 'waiting_for_handoff') return pass(run, world, { kind: 'first-review', handoff: text }, answer)
  if (run.phase === 'waiting_for_reviewer') {
    const reviewed = run.lastPrompts.original
    if (reviewed && !(await world.readSince(run.originalSessionID, reviewed))) {
      // The user has taken the work back, and written something else in its place.
      world.change(run, { status: 'stopped', reason: 'taken-over' })
      return 'again'
    }
    return pass(run, world, { kind: 'review', text: withoutEndMark(text) }, answer, hasEndMark(text))
  }
  if (run.iteration >= run.maxIterations) {
    world.change(run, { status: 'stopped', reason: 'limit' })
    return 'again'
  }
  return pass(run, world, { kind: 'response', text }, answer)
}

/** For one that has ended: whoever stops it before the reviewer was asked anything finds no empty session afterwards. */
export async function clearUp(run: AutoReviewRun, world: ReviewWorld): Promise<void> {
  if (world.wasStopped(run) && run.lastPrompts.review === undefined) await world.discardReviewer(run)
}

/** Somebody has written to one of the two since the run last did: after a reload it doesn't go on by itself. */
export async function hasBeenLeft(run: AutoReviewRun, world: ReviewWorld): Promise<boolean> {
  for (const side of ['original', 'review'] as const) {
    const last = run.lastPrompts[side]
    if (!last) continue
    const since = await world.readSince(sessionOf(run, side), last)
    if (!since || since.slice(1).some(isForeignPrompt(run))) return true
  }
  return false
}

/** A message may have left although nobody noted it any more. */
const isForeignPrompt =
  (run: AutoReviewRun) =>
  ({ info }: MessageWithParts) =>
    info.role === 'user' && !info.id.endsWith(markOf(run))

/** All ids that a run derives end alike. */
const markOf = ({ id }: AutoReviewRun) => deriveMessageId(0, id).slice(-6)

// ---- what the other one says

type Answer = { id: string; time: number; text: string }
type Failure = { reason: ReviewEnd } | { error: string }

async function readAnswer(run: AutoReviewRun, world: ReviewWorld, side: Side): Promise<Answer | Failure | 'none'> {
  const sessionId = sessionOf(run, side)
  const session = await world.readSession(sessionId)
  if (!isInPlace(run, session)) return { reason: session ? 'moved' : 'gone' }
  const asked = run.lastPrompts[side]
  // What is taken back may be restored, or deleted by the next prompt.
  if (!asked || session.revert || (await world.isAtWork(sessionId))) return 'none'
  const since = await world.readSince(sessionId, asked)
  const question = since?.[0]
  if (since && !question) return 'none'
  if (!since || !question || since.slice(1).some(({ info }) => info.role === 'user')) return { reason: 'taken-over' }

  const answers = since.filter(({ info }) => info.role === 'assistant')
  const last = answers.at(-1)?.info
  // OpenCode has the message, but its turn has not begun; or it has failed before the first word.
  const hasEnded = session.time.idle !== undefined && session.time.idle >= question.info.time.created
  if (!hasEnded || (last && last.time.completed === undefined)) return 'none'
  if (session.outcome === 'interrupted') return { reason: 'interrupted' }
  const failure = last?.role === 'assistant' ? last.error?.message : undefined
  if (session.outcome === 'failed' || failure) return { error: failure ?? '' }
  for (const { info, parts } of answers.toReversed()) {
    const text = parts.flatMap((part) => (part.type === 'text' && part.text.trim() ? [part.text.trim()] : [])).join('\n\n')
    if (text) return { id: info.id, time: info.time.completed ?? info.time.created, text }
  }
  return { error: '' }
}

// ---- what they are told

type Cause = { id: string; time: number }

/** Tells the other side. While that works, or has messages that the next prompt would delete, it waits. */
async function pass(run: AutoReviewRun, world: ReviewWorld, message: ReviewMessage, cause: Cause, isLast = false): Promise<StepResult> {
  const side: Side = message.kind === 'handoff-request' || message.kind === 'review' ? 'original' : 'review'
  const ids = nameMessage(run, cause)
  // The end mark was all it said.
  if (message.kind === 'review' && !message.text) {
    world.change(run, { status: 'completed' })
    return 'again'
  }
  if (message.kind === 'first-review') await world.prepareReviewer(run)
  const sessionId = sessionOf(run, side)
  const hasArrived = (await world.readSince(sessionId, ids.message)) !== null
  if (!hasArrived) {
    const session = await world.readSession(sessionId)
    if (!isInPlace(run, session)) return endWithout(run, world, session)
    if (session.revert || (await world.isAtWork(sessionId))) return 'wait'
    if (!world.isRunning(run)) return 'again'
    try {
      await world.send(run, side, ids, message)
    } finally {
      if (world.wasStopped(run)) await takeBack(world, sessionId, ids.message)
    }
  }
  const isOver = isLast || (message.kind === 'first-review' && !run.autoReview)
  world.change(run, {
    phase:
      message.kind === 'handoff-request' ? 'waiting_for_handoff' : side === 'review' ? 'waiting_for_reviewer' : 'waiting_for_implementer',
    lastPrompts: { ...run.lastPrompts, [side]: ids.message },
    ...(message.kind === 'response' && { iteration: run.iteration + 1 }),
    ...(isOver && { status: 'completed' }),
  })
  return 'again'
}

/** The user pressed Stop while it was leaving. What somebody has asked for since goes on. */
async function takeBack(world: ReviewWorld, sessionId: string, messageId: string): Promise<void> {
  const since = await world.readSince(sessionId, messageId)
  if (since && !since.slice(1).some(({ info }) => info.role === 'user')) world.interrupt(sessionId)
}

function nameMessage(run: AutoReviewRun, { id, time }: Cause): MessageIds {
  const name = (reason: string, after: number) => deriveMessageId(time + after, `${run.id} ${id}${reason}`).slice(0, -6) + markOf(run)
  return { note: name(' note', 1), message: name('', 2) }
}
