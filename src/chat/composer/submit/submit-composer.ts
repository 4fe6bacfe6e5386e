import { useCommandsStore } from '../../../config/catalogues/commands-store'
import { rememberSessionChoice, type SendChoice } from '../../../config/choices/send-choice'
import { useConfigStore } from '../../../config/config-store'
import { translateNow } from '../../../i18n/translate-now'
import { SessionAuthState } from '../../../runtime/session-auth-store'
import { getBtwPanelState } from '../../../sessions/btw-panel-store'
import { chooseQueued, isQueueHeld } from '../../../sessions/queue/choose-queued'
import { getSendableQueue, type QueuedMessage } from '../../../sessions/queue/message-queue-store'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { isSendRefusedIn } from '../../../shell/chat/send-checks'
import { useRefusedMessage } from '../../../shell/refused-message'
import { getSessionStatusType } from '../../../sync/sync-reads'
import { toast } from '../../../ui/toast'
import { postMessage } from '../../outbox/post-message'
import { isSessionStarting, type NewMessage } from '../../outbox/outbox'
import { showMissingModel } from '../../../kit/pickers/models/missing-model'
import { isSessionChoiceReady } from '../../../kit/pickers/use-session-selection'
import type { Composer, ComposerSendRequest, ComposerTarget } from '../composer-types'
import { type ComposerContent, hasContent, noContent, readContent, takeContent, withPreset } from '../content/composer-content'
import { holdForText } from './awaited-text'
import { asksForFolder } from './lost-worktree'
import { type ComposerCommand, isOpenCodeCommand, mayBecomeOpenCodes, parseComposerCommand } from './composer-commands'
import { runAction } from './run-action'
import { getSendMode } from './send-mode'
import { openSideConversation } from '../../side/side-question'

/**
 * What Enter and the send button do. The checks leave the composer as it is; then, without a wait in between, the message
 * is taken out of it in one step.
 */
export async function submitComposer(composer: Composer, request: ComposerSendRequest = {}): Promise<void> {
  const { target } = composer
  const { queuedOnly, presetText } = request
  const { text, inputMode } = readContent(target)
  if (
    !queuedOnly &&
    mayBecomeOpenCodes(presetText === undefined ? { text, inputMode } : { text: presetText, inputMode: 'normal' }, target)
  ) {
    const choice = readOwnChoice(composer)
    const { leftDraft = useSessionUiStore.getState().newSessionDraft } = composer
    await useCommandsStore.getState().loadCommands(target.directory)
    // The message was sent a second time, or somebody writes on.
    if (presetText === undefined && readContent(target).text !== text) return
    // The window may show another chat by now, or another new session.
    const isLeft = target.draftId !== null && useSessionUiStore.getState().newSessionDraft.draftId !== target.draftId
    return submitAtOnce({ ...composer, ...(choice && { readChoice: () => choice }), ...(isLeft && { leftDraft }) }, request)
  }
  return submitAtOnce(composer, request)
}

async function submitAtOnce(composer: Composer, request: ComposerSendRequest): Promise<void> {
  const { target } = composer
  const { sessionId, queueTarget } = target
  const { queuedOnly, queuedMessageId, presetText } = request
  const isSide = target.side?.isActive ?? false
  if (isSendRefused(target, presetText !== undefined)) return
  const takesText = !queuedOnly && presetText === undefined
  if ((takesText || request.takesWords) && holdForText(composer, (later) => submitComposer(later, request))) return

  const mode = takesText ? getSendMode(target) : undefined
  const sendAgain = (later: Composer) => void submitComposer(later, request)
  if (mode) return !isSignedIn() || isSendRefusedIn(target) || asksForFolder(composer, sendAgain) ? undefined : mode.send(composer)

  const delivery = isSessionWorking(sessionId) ? request.delivery : undefined
  const shown = queuedOnly || request.isAlone ? noContent : readContent(target)
  const content = withPreset(shown, request)
  const isFilled = hasContent(content)
  const isPrompt = content.inputMode === 'normal'
  const isHeld = isQueueHeld(queueTarget)
  const wish = { messageId: queuedMessageId, isAccompanied: isFilled, precedes: content.precedes }
  const queued = isPrompt && !isHeld ? chooseQueued(queueTarget, wish) : []
  if (!isFilled && queued.length === 0) return

  const isAgentCommand = isOpenCodeCommand(content.text, target)
  const command = findOwnCommand(content, target, isAgentCommand)
  const isPlain = isPrompt && !isSide && !command
  const mayReadBack = isPlain && isFilled && !delivery && presetText === undefined && request.readback !== 'skip'
  if (mayReadBack && !isAgentCommand && composer.offerToReadback(content.text, request.readback === 'force')) return
  if (command?.kind === 'side-question') return openSideConversation(target, command.argument)
  if (!isSignedIn()) return
  // The words behind "/fork" are a message.
  const sendsWords = command?.kind === 'action' && command.name === 'fork' && command.argument !== ''
  if ((command?.kind !== 'action' || sendsWords) && isSendRefusedIn(target)) return
  if (command?.kind === 'action') return runAction(composer, command, presetText !== undefined)
  if (!hasModel(composer, request, queuedOnly ? queued : []) || asksForFolder(composer, sendAgain)) return

  const isFirstOnTheSide = isSide && !target.side?.sessionId
  const isForQueue = queueTarget !== null && isHeld && isPlain && !queuedOnly
  // What stays behind now does so, too, when the queue goes on before this message has left.
  const leavesQueue = queued.length === 0 && getSendableQueue(queueTarget).length > 0
  // Behind other words a command would be none.
  const takesQueue = isPrompt && !isHeld && !leavesQueue && !command && !isAgentCommand
  await post(composer, request, {
    road: isFirstOnTheSide ? 'side' : isForQueue ? 'queue' : 'agent',
    choice: (queuedOnly && queued[0]?.sendConfig) || readOwnChoice(composer),
    command,
    delivery,
    wasAtRest: sessionId !== null && isPlain && isFilled && !request.isAtOnce && !isSessionWorking(sessionId),
    answersRequests: isPlain && (!queuedOnly || delivery === 'steer') && !composer.keepsRequests,
    wantsQueued: takesQueue ? { messageId: queuedMessageId } : null,
  })
}

/** What the composer itself carries out. Null for a prompt, and for a command that OpenCode is to carry out. */
function findOwnCommand(
  { text, inputMode }: ComposerContent,
  { sessionId, side, directory }: ComposerTarget,
  isAgentCommand: boolean,
): ComposerCommand | null {
  const command = parseComposerCommand(text, inputMode, sessionId !== null, directory)
  if (command?.kind !== 'action') return command
  // Actions are about the session on screen, not about the side conversation over it.
  if (side?.isActive) return null
  const givesWay = sessionId === null || ('entered' in command && command.entered.yields)
  return isAgentCommand && givesWay ? null : command
}

/** The message waits until the agent has ended its turn. What can't wait in a queue is carried out at once. */
export async function queueComposerMessage(composer: Composer): Promise<void> {
  const { target } = composer
  if (holdForText(composer, queueComposerMessage)) return
  const content = readContent(target)
  if (!hasContent(content)) return
  const isCommand = content.inputMode === 'shell' || parseComposerCommand(content.text, content.inputMode, true, target.directory) !== null
  if (!target.queueTarget || isCommand) return submitComposer(composer)
  if (!isSignedIn() || isSendRefusedIn(target) || !hasModel(composer, {})) return
  const choice = readOwnChoice(composer)
  await post(composer, {}, { road: 'queue', choice, command: null, answersRequests: false, wantsQueued: null })
}

export function isSessionWorking(sessionId: string | null): boolean {
  return sessionId !== null && (getSessionStatusType(sessionId) ?? 'idle') !== 'idle'
}

/** Null while a session that was just opened still shows another choice than its own: the message finds that itself. */
function readOwnChoice({ target, readChoice }: Composer): SendChoice | null {
  return target.sessionId === null || isSessionChoiceReady(target.sessionId) ? readChoice() : null
}

/** What the message means, and for whom it is, is what shows now: nothing is awaited before it is taken. */
function post(
  { target, onSent, leftDraft, leavesOpenComments }: Composer,
  request: ComposerSendRequest,
  plan: Omit<NewMessage, 'target' | 'content' | 'draft'>,
): Promise<void> {
  useRefusedMessage.setState({ message: null })
  const { sessionId } = target.identity
  // Now, and not when the message leaves: what is chosen from here on is for the next one.
  if (sessionId && plan.choice && plan.road !== 'side' && !request.queuedOnly)
    rememberSessionChoice(sessionId, plan.choice, { isWindowChoice: sessionId === useSessionUiStore.getState().currentSessionId })
  const draft = target.draftId === null ? null : (leftDraft ?? useSessionUiStore.getState().newSessionDraft)
  const staysFilled = request.queuedOnly || request.isAlone
  const content = staysFilled ? withPreset(noContent, request) : takeContent(target, request, leavesOpenComments)
  const posting = postMessage({ ...plan, target, draft, content })
  onSent({ keepsPlace: plan.road === 'queue' })
  return posting
}

// ---- checks

/** Refused when nobody can be written to, and when a second press on a starter, or on the side, would begin the same once more. */
function isSendRefused(target: ComposerTarget, isPreset: boolean): boolean {
  const { sessionId, draftId, side } = target
  if ((isPreset || side?.isActive) && isSessionStarting(target)) return true
  if (!sessionId) return draftId === null
  const { creating, pendingSend } = getBtwPanelState(sessionId)
  return Boolean(side?.isActive && (creating || pendingSend))
}

function isSignedIn(): boolean {
  const { state, requestAuthentication } = SessionAuthState.getState()
  if (state === 'ok') return true
  const action = { label: translateNow('sessionAuth.expired.loginAction'), onClick: requestAuthentication }
  toast.error(translateNow('sessionAuth.expired.sendBlocked'), { action })
  return false
}

/** Before OpenCode has told its models there is none to choose: then the message waits for them. */
function hasModel(composer: Composer, request: ComposerSendRequest, queued: readonly QueuedMessage[] = []): boolean {
  const { providersLoaded } = useConfigStore.getState()
  if (!providersLoaded || queued.length > 0 || composer.readChoice()) return true
  console.warn('Cannot send message: provider or model not selected')
  const { target } = composer
  // Whoever presses Enter once more wants to get on.
  showMissingModel({ isAgain: useRefusedMessage.getState().message?.target === target })
  keepRefused(composer, request)
  return false
}

function keepRefused(composer: Composer, request: ComposerSendRequest): void {
  const { target } = composer
  const isWaiting = () => {
    const isForOtherDraft = target.draftId !== null && target.draftId !== useSessionUiStore.getState().newSessionDraft.draftId
    return !isForOtherDraft && (request.presetText !== undefined || hasContent(readContent(target)))
  }
  const send = () => void submitComposer(composer, request)
  const moveTo = (next: ComposerTarget) => keepRefused({ ...composer, target: next }, request)
  useRefusedMessage.setState({ message: { target, isWaiting, send, moveTo } })
}
