import { useCommandsStore } from '../../../config/catalogues/commands-store'
import { translateNow } from '../../../i18n/translate-now'
import { splitSlashInput } from '../../../lib/slash-input'
import { SessionAuthState } from '../../../runtime/session-auth-store'
import { getBtwPanelState } from '../../../sessions/btw-panel-store'
import { chooseQueued } from '../../../sessions/queue/choose-queued'
import { isQueueHeld, type QueuedMessage } from '../../../sessions/queue/message-queue-store'
import { cancelOpenFormsOnSend, dismissOpenPermissionsOnSend } from '../../../sessions/sending/open-requests'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { getSessionStatusType } from '../../../sync/sync-reads'
import { toast } from '../../../ui/toast'
import type { SendChoice } from '../../sending/send-types'
import type { Composer, ComposerSendRequest, ComposerTarget } from '../composer-types'
import { type ComposerContent, hasContent, noContent, readContent, takeContent } from '../content/composer-content'
import { holdUnsentMessage } from '../content/unsent-messages'
import { whenFilesAreAttached } from '../intake/attach-pasted'
import { parseComposerCommand } from './composer-commands'
import { queueTakenMessage } from './queue-message'
import { runAction } from './run-action'
import { sendTakenMessage } from './send-taken'
import { askFirstSideQuestion, openSideConversation } from './side-question'
import { isDraftStarting, setStartingMessage } from './starting-drafts'
import type { TakenMessage } from './taken-message'

/**
 * What Enter and the send button do. The checks leave the composer as it is; then, without a wait in between, the message
 * is taken out of it in one step.
 */
export async function submitComposer(composer: Composer, request: ComposerSendRequest = {}): Promise<void> {
  const { target } = composer
  const { sessionId, queueTarget } = target
  const { queuedOnly, queuedMessageId, presetText } = request
  const isSide = target.side?.isActive ?? false
  const reading = whenFilesAreAttached()
  if (reading) await reading
  if (isSendRefused(target)) return

  const delivery = isSessionWorking(sessionId) ? request.delivery : undefined
  const shown = queuedOnly ? noContent : readContent(target)
  const content: ComposerContent = presetText === undefined ? shown : { ...shown, text: presetText, inputMode: 'normal' }
  const isFilled = hasContent(content)
  const isPrompt = content.inputMode === 'normal'
  const isHeld = isQueueHeld(queueTarget)
  const queued = isPrompt && !isHeld ? chooseQueued(queueTarget, { messageId: queuedMessageId, isAccompanied: isFilled }) : []
  if (!isFilled && queued.length === 0) return

  const parsed = parseComposerCommand(content.text, content.inputMode, sessionId !== null)
  // Actions are about the session on screen, not about the side conversation over it.
  const command = isSide && parsed?.kind === 'action' ? null : parsed
  const isAgentCommand = isOpenCodeCommand(content.text, target)
  const isPlain = isPrompt && !isSide && !command
  const mayReadBack = isPlain && isFilled && !delivery && presetText === undefined && request.readback !== 'skip'
  if (mayReadBack && !isAgentCommand && composer.offerToReadback(content.text, request.readback === 'force')) return
  if (command?.kind === 'side-question') return openSideConversation(target, command.argument)
  if (!isSignedIn()) return
  if (command?.kind === 'action') return runAction(composer, sessionId!, command)
  const choice = requireChoice(composer, queuedOnly ? queued[0] : undefined)
  if (!choice) return

  const message = takeMessage(composer, choice, request)
  if (queueTarget && isPlain && !queuedOnly) {
    if (isHeld) return queueTakenMessage(message, queueTarget)
    // The agent goes on by itself once its questions are dismissed: the message follows that turn.
    const dismissed = await Promise.all([dismissOpenPermissionsOnSend(queueTarget.sessionId), cancelOpenFormsOnSend(queueTarget.sessionId)])
    if (dismissed.includes(true) && !delivery) return isFilled ? queueTakenMessage(message, queueTarget) : message.unsent.release()
  }
  if (sessionId && isSide && !target.side?.sessionId) return askFirstSideQuestion(message, sessionId)

  const draft = target.draftId === null ? null : useSessionUiStore.getState().newSessionDraft
  // Behind other words a command would be none.
  const takesQueue = isPrompt && !isHeld && !command && !isAgentCommand
  if (draft) setStartingMessage(draft.draftId, content.text)
  await sendTakenMessage(message, { draft, command, delivery, queued: takesQueue ? { messageId: queuedMessageId } : null })
  if (draft) setStartingMessage(draft.draftId, undefined)
}

/** The message waits until the agent has ended its turn. What can't wait in a queue is carried out at once. */
export async function queueComposerMessage(composer: Composer): Promise<void> {
  const { target } = composer
  const reading = whenFilesAreAttached()
  if (reading) await reading
  const content = readContent(target)
  if (!hasContent(content)) return
  const isCommand = content.inputMode === 'shell' || parseComposerCommand(content.text, content.inputMode, true) !== null
  if (!target.queueTarget || isCommand) return submitComposer(composer)
  const choice = isSignedIn() && requireChoice(composer)
  if (choice) await queueTakenMessage(takeMessage(composer, choice, {}), target.queueTarget)
}

export function isSessionWorking(sessionId: string | null): boolean {
  return sessionId !== null && (getSessionStatusType(sessionId) ?? 'idle') !== 'idle'
}

function takeMessage({ target, onSent }: Composer, choice: SendChoice, { queuedOnly, presetText }: ComposerSendRequest): TakenMessage {
  const content = queuedOnly ? noContent : takeContent(target, presetText)
  const unsent = holdUnsentMessage(target, content)
  onSent()
  return { target, content, unsent, choice }
}

// ---- checks

/** There is nobody to write to, or the session that this message would make is being made already. */
function isSendRefused({ sessionId, draftId, side }: ComposerTarget): boolean {
  if (!sessionId) return draftId === null || isDraftStarting(draftId)
  const { creating, pendingSend } = getBtwPanelState(sessionId)
  return Boolean(side?.isActive && (creating || pendingSend))
}

function isOpenCodeCommand(text: string, { directory }: ComposerTarget): boolean {
  const slash = splitSlashInput(text)
  return slash !== null && useCommandsStore.getState().getCommandByName(slash.name, directory) !== undefined
}

function isSignedIn(): boolean {
  const isValid = SessionAuthState.getState().state === 'ok'
  if (!isValid) toast.error(translateNow('sessionAuth.expired.sendBlocked'))
  return isValid
}

/** A queued message goes out with what was chosen when it was written. */
function requireChoice(composer: Composer, queued?: QueuedMessage): SendChoice | null {
  const choice = queued?.sendConfig ?? composer.readChoice()
  if (choice) return choice
  console.warn('Cannot send message: provider or model not selected')
  toast.error(translateNow('chat.chatInput.toast.noModelSelected'))
  return null
}
