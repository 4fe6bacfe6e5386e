import type { SendChoice } from '../../config/choices/send-choice'
import { useConfigStore } from '../../config/config-store'
import { getModelDisplayName } from '../../config/models/model-labels'
import { hiddenMark, longestQueue } from '../../contract/message-queue'
import type { MultirunMetadata } from '../../contract/sessions'
import { findProjectForPath } from '../../git/worktrees/draft-worktree'
import { getCurrentLocale } from '../../i18n/i18n-store'
import { translateNow } from '../../i18n/translate-now'
import { isUnconfirmed, NotSentError } from '../../runtime/opencode/errors'
import { UnattachedFileError } from '../../sessions/attachments/add-attached-file'
import { getDirectoryForSession } from '../../sessions/directories/session-directory'
import { toHistorySubmission } from '../../sessions/drafts/history-submission'
import { chooseQueued } from '../../sessions/queue/choose-queued'
import { addToQueue, takeForSend } from '../../sessions/queue/message-queue'
import { createLocalId } from '../../sessions/queue/return-to-queue'
import { whenPageStays } from '../../sessions/page-leave'
import { isQueueRefusal } from '../../sessions/queue/message-queue-api'
import { getQueueForTarget } from '../../sessions/queue/message-queue-store'
import { cancelOpenFormsOnSend, dismissOpenPermissionsOnSend, listOpenRequests } from '../../sessions/sending/open-requests'
import { getWorktreeBootstrapState } from '../../sessions/worktrees/worktree-bootstrap'
import { say } from '../../ui/say'
import { toast } from '../../ui/toast'
import { hasContent } from '../composer/content/composer-content'
import { renderPromptCommand, unlessOwnCommand } from '../composer/submit/composer-commands'
import { mergeQueuedSend } from '../sending/merge-queued'
import { fingerprintOfPrepared, keepExisting, prepareMessage } from '../sending/prepare-message'
import { showMissingModel } from '../../kit/pickers/models/missing-model'
import { askFirstSideQuestion } from '../side/first-question'
import { hasErrorCode } from '../../lib/error-code'
import { wrapSystemNote } from '../../lib/prompt/agent-notes'
import { trimLineBreaks } from '../../lib/prompt/read-notation'
import { beginGoal } from './begin-goal'
import { tellOfWork } from './tell-of-work'
import { reportEarlierArrival } from '../sending/dispatch-input'
import { hasArrivedEarlier, reconcileWithFailedSends, settleFailedSend } from '../sending/failed-sends'
import { type ReturnPlace, showActionFailure, withPlace } from '../sending/action-failure'
import { describeSendFailure, describeTakeFailure, showSendFailure, showUnattachedFile } from '../sending/send-failure'
import { sendMessage } from '../sending/send-message'
import { awaitProjectFolder } from '../sending/session-from-draft'
import { isPromptElsewhere, type NewMessage, type OutboxEntry, type OutgoingMessage, readdress, runKeyOf, toSessionTarget } from './outbox'
import { findReturnPlace } from './return-place'
import {
  awaitChoice,
  awaitNewWorktree,
  awaitOpenCode,
  awaitParts,
  awaitTurn,
  awaitUndo,
  ForgottenError,
  joinSession,
  joinWork,
  LeftBehindError,
  NoModelError,
  OtherServerError,
  refuseOtherServer,
  showInQueue,
} from './waits'

class QueueNotTakenError extends Error {}

/** Settles when the message has arrived, or everything is back where it was. Never rejects. */
export async function deliver(entry: OutboxEntry): Promise<void> {
  try {
    if (entry.message.draft) await joinSession(entry)
    else if (entry.message.wasAtRest) await joinWork(entry)
    const { road, target } = entry.message
    // Its files may take a while: what the agent asks from here on is not what the user has answered.
    const asked = target.queueTarget ? listOpenRequests(target.queueTarget.sessionId) : []
    if (road === 'queue') await queue(entry)
    else {
      await awaitUndo(entry)
      await awaitTurn(entry)
      await awaitParts(entry)
      await awaitOpenCode(entry)
      const choice = await awaitChoice(entry)
      await awaitNewWorktree(entry)
      // Perhaps the user has taken something back while it waited.
      await awaitUndo(entry)
      await refuseOtherServer(entry)
      if (entry.isOver) return
      entry.change({ state: 'leaving' })
      await (road === 'side' ? askFirstSideQuestion(entry, choice) : send(entry, choice, asked))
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

/** By run, the models whose attempts could not begin of late: one notice tells of all. */
const failedModels = new Map<string, string[]>()
const failuresTogether = 30_000

/** Tells of an attempt that could not begin. Its prompt doesn't come back to be sent again: the other attempts have it. */
function showAttemptFailure(error: unknown, { role, providerID, modelID, index = 1 }: MultirunMetadata, runKey = ''): void {
  console.error('Message send failed:', error)
  const { detail } = describeSendFailure(error)
  if (role === 'fusion') return void toast.error(translateNow('multirun.fusion.toast.failed'), { description: detail, id: runKey })
  const model =
    getModelDisplayName(
      useConfigStore.getState().providers.find(({ id }) => id === providerID),
      modelID,
    ) + (index > 1 ? ` #${index}` : '')
  const models = [...(failedModels.get(runKey) ?? []), model]
  failedModels.set(runKey, models)
  setTimeout(() => failedModels.get(runKey) === models && failedModels.delete(runKey), failuresTogether)
  const names = new Intl.ListFormat(getCurrentLocale()).format(models)
  toast.error(translateNow('multirun.toast.notBegun', { count: models.length, names }), { description: detail, id: runKey })
}

/** `runKey`: of several attempts that fail, one notice is enough. */
function showFailure(error: unknown, road: NewMessage['road'], place: ReturnPlace | undefined, runKey?: string): void {
  // A message that waited behind one that failed comes back with it, and that one has been told of.
  if (error instanceof LeftBehindError) return
  if (hasErrorCode(error, 'stopped')) return say(translateNow('chat.outbox.takenBack'))
  // A file that can't be converted tells so itself, once it is back in the composer.
  if (error instanceof UnattachedFileError) return error.cause ? showUnattachedFile(error) : undefined
  if (error instanceof NoModelError) return showMissingModel()
  if (error instanceof OtherServerError)
    return void toast.warning(translateNow('chat.chatInput.toast.otherServer'), withPlace(undefined, place))
  if (error instanceof ForgottenError)
    return void toast.warning(translateNow('chat.chatInput.toast.waitedTooLong'), withPlace(undefined, place))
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

// ---- to the agent

/** `asked`: what the agent was asking when the user sent. */
async function send(entry: OutboxEntry, choice: SendChoice, asked: readonly string[]): Promise<void> {
  const { target, content, draft, delivery, wantsQueued, answersRequests } = entry.message
  const {
    identity: { runtimeKey, sessionId },
    queueTarget,
  } = target
  const isFilled = hasContent(content)
  /** Answers whether there was any. */
  const dismissRequests = async () => {
    if (!queueTarget || !answersRequests) return false
    const { sessionId: asking } = queueTarget
    return (await Promise.all([dismissOpenPermissionsOnSend(asking, asked), cancelOpenFormsOnSend(asking, asked)])).includes(true)
  }
  // The agent goes on by itself once its questions are dismissed: the message follows that turn.
  if (!delivery && (await dismissRequests())) {
    entry.change({ road: 'queue' })
    return isFilled ? queue(entry) : undefined
  }

  const placed = await awaitFolder(entry.message)
  const command = await unlessOwnCommand(entry.message.command, placed.target.contextTarget.directory)
  const own = isFilled
    ? await prepareMessage(command ? { ...placed.content, text: command.argument } : placed.content, placed.target, placed.chosenIn)
    : null
  let fingerprint: string | undefined
  const wish = { ...wantsQueued, isAccompanied: own !== null, precedes: content.precedes }
  const wanted = wantsQueued ? chooseQueued(queueTarget, wish) : []
  if (queueTarget && wanted.length > 0) {
    // After a failure the queued messages return to their queue, and a second try is only the composer's part.
    fingerprint = own ? fingerprintOfPrepared(own) : undefined
    if (fingerprint && (await hasArrivedEarlier(queueTarget, fingerprint))) return reportEarlierArrival(queueTarget.sessionId)
    const taken = await takeForSend(queueTarget, wantsQueued?.messageId ?? wanted.map(({ id }) => id)).catch((cause: unknown) => {
      throw new QueueNotTakenError('The queued messages could not be taken', { cause })
    })
    entry.change({ taken })
  }
  const queued = await Promise.all(
    entry.message.taken.map(async (item) => {
      return { ...item, attachments: await keepExisting(item.attachments ?? []) }
    }),
  )
  const { text, attachments, agentMention, additionalParts, skills, goal } = mergeQueuedSend(queued, own, content.precedes)
  const prompt = command && (await renderPromptCommand(command.name, text))
  const instructions = prompt && { text: wrapSystemNote(prompt.instructions), synthetic: true, metadata: hiddenMark }
  const parts = instructions ? [...additionalParts, instructions] : additionalParts
  if (!text && attachments.length === 0 && parts.length === 0) return
  // Without a draft or a session the message would go to whatever the window shows by now.
  if (!draft && !sessionId) throw new NotSentError('Message was not sent because no session is open.')

  const named = own?.attachments.filter(({ serverPath }) => serverPath) ?? []
  await sendMessage({
    session: draft ?? { runtimeKey, directory: placed.target.identity.directory, sessionId: sessionId! },
    text: prompt?.visible ?? text,
    choice,
    attachments,
    agentMention,
    parts,
    inputMode: content.inputMode,
    skills,
    delivery,
    retry: { fingerprint, precedesRetry: !own || entry.before.length > 0 },
    historySubmissions: own ? [toHistorySubmission(content.text, [...new Set([...content.attachments, ...named])])] : [],
    onProgress: entry.noteProgress,
  })
  // Only now that the agent has the message: it goes on at once, and would ask for the next command before it has read it.
  if (delivery) await dismissRequests()
  if (goal) await beginGoal(entry.message, goal)
  tellOfWork(entry.message)
}

/**
 * The files that a message names are those of its new worktree, once that is there, or of the folder to which its session has moved
 * meanwhile, and not of the checkout that it was written in.
 */
async function awaitFolder(message: OutgoingMessage): Promise<Pick<OutgoingMessage, 'target' | 'content'> & { chosenIn?: string }> {
  const { draft, target } = message
  const movedTo = !draft && target.queueTarget && getDirectoryForSession(target.queueTarget.sessionId)
  if (movedTo && movedTo !== target.directory) {
    const moved = toSessionTarget(target, movedTo, target.queueTarget!.sessionId)
    return { ...readdress(message, { ...moved, directory: movedTo, mentionDirectory: movedTo }), chosenIn: target.mentionDirectory }
  }
  const directory = draft && draft.target !== 'chat' ? await awaitProjectFolder(draft, target.runtimeKey) : null
  if (!directory) return message
  // Where the composer has followed into a worktree that this window has made, the files may have been chosen before that.
  const hasFollowed = target.mentionDirectory === directory
  const madeFor = getWorktreeBootstrapState(directory) && findProjectForPath(directory)?.path
  const chosenIn = hasFollowed ? madeFor : target.mentionDirectory
  return {
    ...readdress(message, { ...target, mentionDirectory: directory, contextTarget: { ...target.contextTarget, directory } }),
    chosenIn,
  }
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
    const { target, content, chosenIn } = await awaitFolder(entry.message)
    const prepared = await prepareMessage(content, target, chosenIn)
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
