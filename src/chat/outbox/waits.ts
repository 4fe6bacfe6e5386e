import { readFolderChoice, type SendChoice } from '../../config/choices/send-choice'
import { getDirectoryConfig, useConfigStore } from '../../config/config-store'
import { loadAgents } from '../../config/loading/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import { isOwnAgentUnknown, readSessionChoice } from '../../kit/pickers/use-session-selection'
import { withCode } from '../../lib/error-code'
import { normalizePath } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { ServerCallError } from '../../runtime/call-server'
import { opencodeClient } from '../../runtime/opencode/client'
import { getDirectoryAvailability } from '../../runtime/opencode/directory-availability'
import { NotSentError } from '../../runtime/opencode/errors'
import { askServerId } from '../../runtime/server-identity'
import { UnattachedFileError } from '../../sessions/attachments/add-attached-file'
import { isDraftShown } from '../../sessions/drafts/session-draft'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { translateNow } from '../../i18n/translate-now'
import { placeBefore } from '../../sessions/queue/message-queue'
import { hideUnsent, showUnsent } from '../../sessions/queue/message-queue-copy'
import { useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { whenOpenCodeAnswers } from '../../sessions/sending/await-connection'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { discardOwnWorktree } from '../../git/worktrees/make-own-worktree'
import { hasContent } from '../composer/content/composer-content'
import { hasArrived } from '../sending/failed-sends'
import { awaitProjectFolder, awaitWorktree } from '../sending/session-from-draft'
import { useSessionMoveStore } from '../../sessions/operations/session-move-store'
import { findSession } from '../../sync/session-family'
import { getSessionStatusType } from '../../sync/sync-reads'
import { isTakingBack, whenNothingIsTakenBack } from '../sending/take-backs'
import { listLoading, loadMissing } from './loading-parts'
import { type OutboxEntry, redirectOutbox } from './outbox'

// What a message waits for before it leaves.

/** Between two questions whether a message has arrived. */
const confirmationPause = 1_000

/** Who has just sent a message sees whom they send it to. */
const sureTime = 2_000

/** The machine may have slept over it: nobody expects the agent to begin in the morning. */
const longestWait = 60 * 60_000

export class ForgottenError extends Error {}
export class OtherServerError extends Error {}
export class LeftBehindError extends Error {}
export class NoModelError extends Error {}

/** What follows the first message of a draft goes the way of all that is written while the agent works, once there is a session. */
export async function joinSession(entry: OutboxEntry): Promise<void> {
  if (entry.before.length === 0) return
  await Promise.race([entry.placed, Promise.all(entry.before.map(({ ended }) => ended))])
  if (!entry.isOver && entry.message.answersRequests) followUp(entry)
}

export async function joinWork(entry: OutboxEntry): Promise<void> {
  // What was sent before it sets the agent to work.
  if (entry.before.length > 0) return followUp(entry)
  const { sessionId, directory } = entry.message.target.identity
  if (!sessionId || getSessionStatusType(sessionId) === 'idle') return
  await awaitOpenCode(entry)
  const working = await opencodeClient.getActiveSessionStatuses(directory)
  if (!entry.isOver && working?.[sessionId]) followUp(entry)
}

/** As the user wants it with what is written while the agent works. */
function followUp(entry: OutboxEntry): void {
  if (!entry.message.target.queueTarget) return
  if (useMessageQueueStore.getState().followUpBehavior === 'queue') entry.change({ road: 'queue' })
  else entry.change({ delivery: 'steer' })
}

/** A few words must not overtake an upload that was sent before them, nor go out alone when that has failed. */
export async function awaitTurn(entry: OutboxEntry): Promise<void> {
  if (entry.before.length === 0) return
  const hide = showInQueue(entry)
  const areOutOfTheWay = await Promise.all(entry.before.map(isOutOfTheWay)).finally(hide)
  if (areOutOfTheWay.includes(false)) throw new LeftBehindError()
  entry.change({ state: 'waiting' })
}

/** What was written for a session without its last prompts, or in another folder, must not go into it as it is, nor after a reload. */
export async function awaitUndo(entry: OutboxEntry): Promise<void> {
  const { sessionId } = entry.message.target.identity
  if (!sessionId || !isTakingBack(sessionId)) return
  // Who sees another session hears that the move has failed, but not of this message.
  const isMoving = useSessionMoveStore.getState().pendingSessionIds.has(sessionId)
  entry.change({ followsUndo: true })
  await whenNothingIsTakenBack(sessionId).catch(() => {
    throw isMoving ? new NotSentError(translateNow('sessions.sidebar.session.moveToWorktree.existingFailed')) : new LeftBehindError()
  })
  entry.change({ followsUndo: undefined })
}

async function isOutOfTheWay(entry: OutboxEntry): Promise<boolean> {
  const outcome = await entry.ended
  const {
    attempt,
    target: {
      identity: { runtimeKey, sessionId, directory },
    },
  } = entry.message
  while (outcome === 'unconfirmed' && attempt && sessionId) {
    await whenOpenCodeAnswers(runtimeKey)
    try {
      return await hasArrived({ runtimeKey, sessionId, directory }, { ...attempt, isDoubtful: true })
    } catch {
      await pause(confirmationPause)
    }
  }
  return outcome === 'arrived' || outcome === 'withdrawn'
}

/** Shows a message in its queue, under its id in the outbox. Answers how to hide it again, which its end does as well. */
export function showInQueue({ ended, message: { id, target, content, choice } }: OutboxEntry): () => void {
  if (!target.queueTarget || !hasContent(content)) return () => {}
  const { text, attachments } = content
  const message = { id, createdAt: Date.now(), content: text, text, attachments, sendConfig: choice ?? noChoice }
  const row = { target: target.queueTarget, message, position: placeBefore(target.queueTarget, content.precedes) }
  const hide = () => hideUnsent(row)
  showUnsent(row)
  void ended.then(hide)
  return hide
}

const noChoice = { providerID: '', modelID: '' }

/** Those that have found nobody. */
const waited = new WeakSet<OutboxEntry>()

/** What only the server can read waits until it is there, as the message itself does. */
export async function awaitParts(entry: OutboxEntry): Promise<void> {
  let hasAnswered = false
  while (!entry.isOver && listLoading(entry.message.content).length > 0) {
    try {
      const loaded = await loadMissing(entry.message.content)
      entry.change({ content: { ...entry.message.content, ...loaded } })
    } catch (error) {
      if (error instanceof UnattachedFileError || error instanceof ServerCallError) throw error
      // Where the way was only lost for a moment, the server answers already.
      const isAnswering = (await askServerId()) !== null
      if (isAnswering && hasAnswered) throw error
      hasAnswered = isAnswering
      waited.add(entry)
      await pause(confirmationPause)
      await awaitOpenCode(entry)
    }
  }
}

export async function awaitOpenCode(entry: OutboxEntry): Promise<void> {
  const { target, sentAt } = entry.message
  if (!useConfigStore.getState().isConnected) waited.add(entry)
  await whenOpenCodeAnswers(target.runtimeKey)
  if (Date.now() - sentAt > longestWait) throw new ForgottenError()
}

/** Another data folder or machine may have the address by now, and would carry out what was written for the former one. */
export async function refuseOtherServer(entry: OutboxEntry): Promise<void> {
  const {
    target: { runtimeKey },
    sentAt,
    serverId,
  } = entry.message
  if (!serverId || (!waited.has(entry) && Date.now() - sentAt < sureTime)) return
  for (let present = await askServerId(); present !== serverId; present = await askServerId()) {
    if (present) throw new OtherServerError()
    await pause(confirmationPause)
    await whenOpenCodeAnswers(runtimeKey)
  }
}

/**
 * Whoever writes before OpenCode has ever answered, or told of the session, can't have chosen a model. The message then goes to that of
 * its session, else of its folder: the window may show another chat by now.
 */
export async function awaitChoice(entry: OutboxEntry): Promise<SendChoice> {
  const { choice, choiceFolder, draft, target } = entry.message
  if (choice) return choice
  const { sessionId } = target
  if (sessionId && !findSession(sessionId)) {
    useGlobalSessions.getState().upsertSession(await opencodeClient.getSession(sessionId, target.directory))
  }
  const ids = [target.identity.sessionId, sessionId].filter((id) => id !== null)
  const ofSession = () => ids.map(readSessionChoice).find(Boolean)
  const folder = () => choiceFolder || useConfigStore.getState().activeDirectoryKey
  const isKnown = () => {
    const { providersLoaded, agentsLoaded } = getDirectoryConfig(folder())
    return (providersLoaded && agentsLoaded) || (ofSession() !== undefined && !ids.some(isOwnAgentUnknown))
  }
  // Nobody tells the models of a place that can't be made.
  const { pendingWorktreeRequestId } = draft ?? {}
  const place = pendingWorktreeRequestId && !isKnown() ? pendingWorktreeRequests.wait(pendingWorktreeRequestId) : null
  while (!isKnown() && !entry.isOver) {
    const options = { directory: folder(), source: 'outbox' }
    const load = Promise.all([loadProviders(options), loadAgents(options)])
    await (place ? Promise.race([load, place]) : load)
    if (isKnown()) break
    // That of a project which was moved or deleted will never tell any.
    if (!place && (await getDirectoryAvailability(folder())) === 'missing') {
      throw withCode(new NotSentError('The folder is gone.'), draft ? 'session-not-created' : 'folder-gone')
    }
    await pause(confirmationPause)
    await whenOpenCodeAnswers(target.runtimeKey)
  }
  const chosen = ofSession() ?? readFolderChoice(folder())
  if (!chosen) throw new NoModelError()
  return chosen
}

/** Much to check out or to set up takes minutes. So long the message can still be taken back, and a worktree of its own goes with it. */
export async function awaitNewWorktree(entry: OutboxEntry): Promise<void> {
  const { draft, target } = entry.message
  if (!draft || draft.target === 'chat') return
  const { ownWorktree: own, pendingWorktreeRequestId: requestId } = draft
  if (own) {
    void entry.ended
      .then(async (outcome) => {
        const isUnused = outcome === 'withdrawn' || (outcome === 'refused' && entry.message.draft !== null)
        if (isUnused) await discardOwnWorktree(own)
      })
      .catch((error: unknown) => console.warn('A worktree that nobody needs could not be removed:', error))
  } else if (requestId) {
    const place = await awaitWorktree(requestId)
    entry.change({ draft: { ...entry.message.draft!, ...place } })
    // The composer on screen follows by itself.
    if (!isDraftShown(entry.message.draft!)) {
      const { identity, contextTarget } = entry.message.target
      const directory = normalizePath(place.directoryOverride)
      redirectOutbox(entry.message.target, { identity: { ...identity, directory }, contextTarget: { ...contextTarget, directory } })
    }
  }
  await awaitProjectFolder(entry.message.draft!, target.runtimeKey)
}
