import { readWindowChoice, type SendChoice } from '../../config/choices/send-choice'
import { useConfigStore } from '../../config/config-store'
import { getModelDisplayName } from '../../config/models/model-labels'
import { longestQueue } from '../../contract/message-queue'
import type { MultirunMetadata } from '../../contract/sessions'
import { getCurrentLocale } from '../../i18n/i18n-store'
import { translateNow } from '../../i18n/translate-now'
import { pause } from '../../lib/pause'
import { opencodeClient } from '../../runtime/opencode/client'
import { isUnconfirmed, NotSentError } from '../../runtime/opencode/errors'
import { askServerId } from '../../runtime/server-identity'
import { UnattachedFileError } from '../../sessions/attachments/add-attached-file'
import { toHistorySubmission } from '../../sessions/drafts/prompt-history-store'
import { chooseQueued } from '../../sessions/queue/choose-queued'
import { addToQueue, createLocalId, placeBefore, takeForSend } from '../../sessions/queue/message-queue'
import { whenPageStays } from '../../sessions/page-leave'
import { isQueueRefusal } from '../../sessions/queue/message-queue-api'
import { hideUnsent, showUnsent } from '../../sessions/queue/message-queue-copy'
import { getQueueForTarget, useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { whenOpenCodeAnswers } from '../../sessions/sending/await-connection'
import { cancelOpenFormsOnSend, dismissOpenPermissionsOnSend } from '../../sessions/sending/open-requests'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { discardOwnWorktree } from '../../git/worktrees/make-own-worktree'
import { say } from '../../ui/say'
import { toast } from '../../ui/toast'
import { hasContent, sessionContentPlace } from '../composer/content/composer-content'
import { renderPromptCommand } from '../composer/submit/composer-commands'
import { mergeQueuedSend } from '../sending/merge-queued'
import { fingerprintOfPrepared, keepExisting, prepareMessage, readGoal } from '../sending/prepare-message'
import { showMissingModel } from '../../kit/pickers/models/missing-model'
import { askFirstSideQuestion } from '../side/first-question'
import { wrapSystemNote } from '../../lib/prompt/agent-notes'
import { trimLineBreaks } from '../../lib/prompt/read-notation'
import { beginGoal } from './begin-goal'
import { tellOfWork } from './tell-of-work'
import { reportEarlierArrival } from '../sending/dispatch-input'
import { hasArrived, hasArrivedEarlier, reconcileWithFailedSends, settleFailedSend } from '../sending/failed-sends'
import { describeSendFailure, describeTakeFailure, type ReturnPlace, showActionFailure, showSendFailure, showUnattachedFile, withPlace } from '../sending/send-failure'
import { sendMessage } from '../sending/send-message'
import { awaitProjectFolder } from '../sending/session-from-draft'
import { isTakingBack, whenNothingIsTakenBack } from '../sending/take-backs'
import { listLoading, loadMissing } from './loading-parts'
import { isPromptElsewhere, type LeftMessage, type NewMessage, type OutboxEntry, type OutgoingMessage, readdress, runKeyOf } from './outbox'
import { findReturnPlace } from './return-place'

/** Between two questions whether a message has arrived. */
const confirmationPause = 1_000

/** For this long after sending, the address still belongs to the server that the sender saw. */
const sureTime = 2_000

/** The machine may have slept over it: nobody expects the agent to begin in the morning. */
const longestWait = 60 * 60_000

class ForgottenError extends Error {}
class OtherServerError extends Error {}
class LeftBehindError extends Error {}
class NoModelError extends Error {}
class QueueNotTakenError extends Error {}

/** Settles when the message has arrived, or everything is back where it was. Never rejects. */
export async function deliver(entry: OutboxEntry): Promise<void> {
  try {
    if (entry.message.draft) await joinSession(entry)
    else if (entry.message.isWorkUnknown) await joinWork(entry)
    const { road } = entry.message
    if (road === 'queue') await queue(entry)
    else {
      await awaitUndo(entry)
      await awaitTurn(entry)
      await awaitParts(entry)
      await awaitOpenCode(entry)
      const choice = await awaitChoice(entry)
      await awaitOwnWorktree(entry)
      // Perhaps the user has taken something back while it waited.
      await awaitUndo(entry)
      await refuseOtherServer(entry)
      if (entry.isOver) return
      entry.change({ state: 'leaving' })
      await (road === 'side' ? askFirstSideQuestion(entry, choice) : send(entry, choice))
    }
    entry.release()
  } catch (error) {
    // Else what becomes of the message is up to the next page.
    await whenPageStays()
    if (entry.isOver) return
    const { attempt, road: failedRoad, target } = entry.message
    const isDoubtful = attempt !== undefined && (attempt.isQueued ? !isQueueRefusal(error) : isUnconfirmed(error))
    const attemptOfRun = isPromptElsewhere(entry.message) ? entry.message.draft?.metadata?.multirun : undefined
    const place = attemptOfRun ? undefined : findReturnPlace(target)
    const runKey = runKeyOf(entry.message)
    const returning = entry.giveBack(isDoubtful ? 'unconfirmed' : 'refused')
    if (attemptOfRun) showAttemptFailure(error, attemptOfRun, runKey)
    else showFailure(error, failedRoad, place, runKey)
    await returning
  }
}

/** By run, the models whose attempts could not begin: one notice tells of all. */
const failedModels = new Map<string, string[]>()

/** Tells of an attempt that could not begin. Its prompt doesn't come back to be sent again: the other attempts have it. */
function showAttemptFailure(error: unknown, { role, providerID, modelID, index = 1 }: MultirunMetadata, runKey = ''): void {
  console.error('Message send failed:', error)
  const { detail } = describeSendFailure(error)
  if (role === 'fusion') return void toast.error(translateNow('multirun.fusion.toast.failed'), { description: detail, id: runKey })
  const model = getModelDisplayName(useConfigStore.getState().providers.find(({ id }) => id === providerID), modelID) + (index > 1 ? ` #${index}` : '')
  const models = [...(failedModels.get(runKey) ?? []), model]
  failedModels.set(runKey, models)
  const names = new Intl.ListFormat(getCurrentLocale()).format(models)
  toast.error(translateNow('multirun.toast.notBegun', { count: models.length, names }), { description: detail, id: runKey })
}

/** `runKey`: of several attempts that fail, one notice is enough. */
function showFailure(error: unknown, road: NewMessage['road'], place: ReturnPlace | undefined, runKey?: string): void {
  // A message that waited behind one that failed comes back with it, and that one has been told of.
  if (error instanceof LeftBehindError) return
  // A file that can't be converted tells so itself, once it is back in the composer.
  if (error instanceof UnattachedFileError) return error.cause ? showUnattachedFile(error) : undefined
  if (error instanceof NoModelError) return showMissingModel()
  if (error instanceof OtherServerError) return void toast.warning(translateNow('chat.chatInput.toast.otherServer'), withPlace(undefined, place))
  if (error instanceof ForgottenError) return void toast.warning(translateNow('chat.chatInput.toast.waitedTooLong'), withPlace(undefined, place))
  if (error instanceof QueueNotTakenError) {
    console.warn('[queue] failed to take queued messages for sending:', error.cause)
    return showActionFailure(describeTakeFailure(error), error.cause, place)
  }
  if (road === 'queue') {
    console.warn('[queue] failed to queue message:', error)
    return showActionFailure('chat.queuedMessage.toast.queueFailed', error, place)
  }
  if (road === 'side') return showActionFailure('chat.btw.toast.createFailed', error, place)
  console.error('Message send failed:', error)
  showSendFailure(error, place, runKey)
}

// ---- what a message waits for

/** What follows the first message of a draft goes the way of all that is written while the agent works, once there is a session. */
async function joinSession(entry: OutboxEntry): Promise<void> {
  if (entry.before.length === 0) return
  await Promise.race([entry.placed, Promise.all(entry.before.map(({ ended }) => ended))])
  if (!entry.isOver && entry.message.answersRequests) followUp(entry)
}

async function joinWork(entry: OutboxEntry): Promise<void> {
  await awaitOpenCode(entry)
  const { sessionId, directory } = entry.message.target.identity
  const working = await opencodeClient.getActiveSessionStatuses(directory)
  if (!entry.isOver && sessionId && working?.[sessionId]) followUp(entry)
}

/** As the user wants it with what is written while the agent works. */
function followUp(entry: OutboxEntry): void {
  if (!entry.message.target.queueTarget) return
  if (useMessageQueueStore.getState().followUpBehavior === 'queue') entry.change({ road: 'queue' })
  else entry.change({ delivery: 'steer' })
}

/** A few words must not overtake an upload that was sent before them, nor go out alone when that has failed. */
async function awaitTurn(entry: OutboxEntry): Promise<void> {
  if (entry.before.length === 0) return
  const hide = showInQueue(entry)
  const areOutOfTheWay = await Promise.all(entry.before.map(isOutOfTheWay)).finally(hide)
  if (areOutOfTheWay.includes(false)) throw new LeftBehindError()
  entry.change({ state: 'waiting' })
}

/** What was written for a session without its last prompts must not go into one that still has them, nor after a reload. */
async function awaitUndo(entry: OutboxEntry): Promise<void> {
  const { sessionId } = entry.message.target.identity
  if (!sessionId || !isTakingBack(sessionId)) return
  entry.change({ followsUndo: true })
  await whenNothingIsTakenBack(sessionId).catch(() => Promise.reject(new LeftBehindError()))
  entry.change({ followsUndo: undefined })
}

async function isOutOfTheWay(entry: OutboxEntry): Promise<boolean> {
  const outcome = await entry.ended
  const { attempt, target: { identity: { runtimeKey, sessionId, directory } } } = entry.message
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
function showInQueue({ ended, message: { id, target, content, choice } }: OutboxEntry): () => void {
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

async function awaitParts(entry: OutboxEntry): Promise<void> {
  if (listLoading(entry.message.content).length === 0) return
  const loaded = await loadMissing(entry.message.content)
  entry.change({ content: { ...entry.message.content, ...loaded } })
}

/** Messages that have found no server to go to. */
const waited = new WeakSet<OutboxEntry>()

async function awaitOpenCode(entry: OutboxEntry): Promise<void> {
  const { target, sentAt } = entry.message
  if (!useConfigStore.getState().isConnected) waited.add(entry)
  await whenOpenCodeAnswers(target.runtimeKey)
  if (Date.now() - sentAt > longestWait) throw new ForgottenError()
}

/** Another data folder or machine may have the address by now, and would carry out what was written for the former one. */
async function refuseOtherServer(entry: OutboxEntry): Promise<void> {
  const { target: { runtimeKey }, sentAt, serverId } = entry.message
  if (!serverId || (!waited.has(entry) && Date.now() - sentAt < sureTime)) return
  for (let present = await askServerId(); present !== serverId; present = await askServerId()) {
    if (present) throw new OtherServerError()
    await pause(confirmationPause)
    await whenOpenCodeAnswers(runtimeKey)
  }
}

/** Whoever writes before OpenCode has ever answered can't have chosen a model. */
async function awaitChoice({ message: { choice, draft } }: OutboxEntry): Promise<SendChoice> {
  if (choice) return choice
  const isKnown = () => {
    const { providersLoaded, agentsLoaded } = useConfigStore.getState()
    return providersLoaded && agentsLoaded
  }
  if (!isKnown()) {
    await new Promise<void>((resolve, reject) => {
      const stop = useConfigStore.subscribe(() => {
        if (!isKnown()) return
        stop()
        resolve()
      })
      // Nobody tells the models of a place that can't be made.
      const { pendingWorktreeRequestId } = draft ?? {}
      if (pendingWorktreeRequestId) {
        pendingWorktreeRequests.wait(pendingWorktreeRequestId).catch((error: Error) => {
          stop()
          reject(error)
        })
      }
    })
  }
  const chosen = readWindowChoice()
  if (!chosen) throw new NoModelError()
  return chosen
}

/** Much to check out takes minutes. So long the message can still be taken back, and its worktree goes with it. */
async function awaitOwnWorktree(entry: OutboxEntry): Promise<void> {
  const own = entry.message.draft?.ownWorktree
  if (!own) return
  void entry.ended.then(async (outcome) => {
    const isUnused = outcome === 'withdrawn' || (outcome === 'refused' && entry.message.draft !== null)
    if (isUnused) await discardOwnWorktree(own)
  }).catch((error: unknown) => console.warn('A worktree that nobody needs could not be removed:', error))
  await awaitProjectFolder(entry.message.draft!, entry.message.target.runtimeKey)
}

// ---- to the agent

async function send(entry: OutboxEntry, choice: SendChoice): Promise<void> {
  const { target, content, draft, command, delivery, wantsQueued, answersRequests } = entry.message
  const { identity: { runtimeKey, directory, sessionId }, queueTarget } = target
  const isFilled = hasContent(content)
  if (queueTarget && answersRequests) {
    // The agent goes on by itself once its questions are dismissed: the message follows that turn.
    const dismissed = await Promise.all([dismissOpenPermissionsOnSend(queueTarget.sessionId), cancelOpenFormsOnSend(queueTarget.sessionId)])
    if (dismissed.includes(true) && !delivery) {
      entry.change({ road: 'queue' })
      return isFilled ? queue(entry) : undefined
    }
  }

  const placed = await awaitFolder(entry.message)
  const own = isFilled ? await prepareMessage(command ? { ...placed.content, text: command.argument } : placed.content, placed.target) : null
  let fingerprint: string | undefined
  const wanted = wantsQueued ? chooseQueued(queueTarget, { ...wantsQueued, isAccompanied: own !== null }) : []
  if (queueTarget && wanted.length > 0) {
    // After a failure the queued messages return to their queue, and a second try is only the composer's part.
    fingerprint = own ? fingerprintOfPrepared(own) : undefined
    if (fingerprint && (await hasArrivedEarlier(queueTarget, fingerprint))) return reportEarlierArrival(queueTarget.sessionId)
    const taken = await takeForSend(queueTarget, wantsQueued?.messageId ?? wanted.map(({ id }) => id)).catch((cause: unknown) => {
      throw new QueueNotTakenError('The queued messages could not be taken', { cause })
    })
    entry.change({ taken })
  }
  const queued = await Promise.all(entry.message.taken.map(async (item) => {
    return { ...item, attachments: await keepExisting(item.attachments ?? []) }
  }))
  const { text, attachments, agentMention, additionalParts, skills, goal } = mergeQueuedSend(queued, own, content.precedes)
  const prompt = command && (await renderPromptCommand(command.name, text))
  const parts = prompt ? [...additionalParts, { text: wrapSystemNote(prompt.instructions), synthetic: true }] : additionalParts
  if (!text && attachments.length === 0 && parts.length === 0) return
  // Without a draft or a session the message would go to whatever the window shows by now.
  if (!draft && !sessionId) throw new NotSentError('Message was not sent because no session is open.')

  await sendMessage({
    session: draft ?? { runtimeKey, directory, sessionId: sessionId! },
    text: prompt?.visible ?? text,
    choice, attachments, agentMention, parts, inputMode: content.inputMode, skills, delivery,
    isWindowChoice: target.inputKey === null && !target.side?.isActive,
    retry: { fingerprint, precedesRetry: !own || entry.before.length > 0 },
    historySubmissions: own ? [toHistorySubmission(content.text, content.attachments)] : [],
    onProgress: entry.noteProgress,
  })
  if (goal) await beginGoal(entry.message, goal)
  tellOfWork(entry.message)
}

/** The files that a message names are those of its new worktree, once that is there, and not of the checkout that it was written in. */
async function awaitFolder(message: OutgoingMessage): Promise<Pick<OutgoingMessage, 'target' | 'content'>> {
  const { draft, target } = message
  const directory = draft && draft.target !== 'chat' ? await awaitProjectFolder(draft, target.runtimeKey) : null
  if (!directory) return message
  return readdress(message, { ...target, mentionDirectory: directory, contextTarget: { ...target.contextTarget, directory } })
}

// ---- into the queue, which goes out when the agent has ended its turn

async function queue(entry: OutboxEntry): Promise<void> {
  const { queueTarget } = entry.message.target
  if (!queueTarget) throw new NotSentError('Message was not queued because no session is open.')
  await awaitTurn(entry)
  if (entry.isOver) return
  const hide = showInQueue(entry)
  try {
    await awaitParts(entry)
    await awaitOpenCode(entry)
    const choice = await awaitChoice(entry)
    await refuseOtherServer(entry)
    const { target, content } = entry.message
    const prepared = await prepareMessage(content, target)
    // The agent may be busy with this very message, whose first try got no answer.
    const fingerprint = fingerprintOfPrepared(prepared)
    const context = await reconcileWithFailedSends(queueTarget, fingerprint, prepared.context, entry.before.length > 0)
    if (context === 'arrived') return reportEarlierArrival(queueTarget.sessionId)
    if (entry.isOver) return
    const item = { ...prepared, content: trimLineBreaks(content.text), context, sendConfig: choice }
    const attempt = { fingerprint, messageId: createLocalId(), isQueued: true, context: [] }
    entry.noteProgress({ ...queueTarget, attempt })
    hide()
    const pushesOut = getQueueForTarget(queueTarget).length >= longestQueue
    await addToQueue(queueTarget, item, attempt.messageId, content.precedes).catch(async (error: unknown) => {
      if (!(await settleFailedSend(queueTarget, attempt, !isQueueRefusal(error)))) throw error
    })
    tellOfWork(entry.message)
    say(translateNow('chat.queuedMessage.said'))
    if (pushesOut) toast.warning(translateNow('chat.queuedMessage.toast.full', { limit: longestQueue }))
  } finally {
    hide()
  }
}

// ---- after a reload or a crash

/** What had not left, or never arrived, goes on from here. What can't is back where it was written. */
export async function goOnWith(left: readonly LeftMessage[]): Promise<void> {
  await Promise.all(left.map(async ({ entry, canGoOn }) => {
    const { attempt, draft, road, state, followsUndo, taken, target, content } = entry.message
    const isLeftBehind = followsUndo || (state === 'lined-up' && entry.before.length === 0)
    const { pendingWorktreeRequestId } = draft ?? {}
    const hasPlace = !pendingWorktreeRequestId || pendingWorktreeRequests.isKnown(pendingWorktreeRequestId)
    const mayGoOn = canGoOn && !isLeftBehind && taken.length === 0 && road !== 'side' && hasPlace
    if (mayGoOn && !attempt) return deliver(entry)
    const { runtimeKey, sessionId, directory } = target.identity
    if (sessionId && attempt) {
      // Where the window goes to another server meanwhile, it stays unconfirmed.
      await whenOpenCodeAnswers(runtimeKey).catch(() => {})
      if (await settleFailedSend({ runtimeKey, sessionId, directory }, attempt, true)) {
        // The server sees to that of a queued one.
        const goal = attempt.isQueued ? undefined : readGoal(content, content.text)
        if (goal) await beginGoal(entry.message, goal)
        return entry.release()
      }
      // Some browsers break off even a request that was made just before a reload. No command runs unasked, though.
      if (mayGoOn && content.inputMode !== 'shell' && attempt.messageId) {
        entry.change({ attempt: undefined, state: 'waiting' })
        return deliver(entry)
      }
    }
    const hasWords = hasContent(entry.message.content)
    if (road === 'side' && hasWords) entry.change(toSideCommand(entry.message))
    const returning = entry.giveBack('refused')
    if (hasWords) toast.warning(translateNow('chat.chatInput.toast.unsentRecovered'), withPlace(undefined, findReturnPlace(entry.message.target)))
    await returning
  }))
}

/** The composer of a side question has left the screen, and there may be a side session by now: the command finds both. */
function toSideCommand({ target, content }: OutgoingMessage): Pick<OutgoingMessage, 'target' | 'content'> {
  const place = sessionContentPlace({ ...target.identity, sessionId: target.sessionId! }, target.inputKey)
  return { target: { ...target, ...place }, content: { ...content, text: `/btw ${content.text}` } }
}
