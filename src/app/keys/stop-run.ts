import { findOutboxEntry, type OutgoingMessage, takeBackMessage, useOutbox } from '../../chat/outbox/outbox'
import { findPinnedSession } from '../../sessions/chat-scope'
import { isDraftShown } from '../../sessions/drafts/session-draft'
import { abortSessionRun } from '../../sessions/sending/abort-session-run'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getSessionStatusType } from '../../sync/sync-reads'
import { isImeComposing } from '../../ui/ime-composing'
import { isInComposer } from './places'

/** How long the second press may take, in milliseconds. */
const promptTime = 3000

/** Escape, pressed twice where messages are written, stops what the agent does for that chat. */
export function createStopPrompt() {
  let armed: { sessionId: string; expiresAt: number } | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function clear(): void {
    clearTimeout(timer)
    if (!armed) return
    armed = null
    useSessionUiStore.getState().clearAbortPrompt()
  }

  function arm(sessionId: string): void {
    clearTimeout(timer)
    const expiresAt = useSessionUiStore.getState().armAbortPrompt(promptTime, sessionId) ?? Date.now() + promptTime
    armed = { sessionId, expiresAt }
    timer = setTimeout(clear, Math.max(0, expiresAt - Date.now()))
  }

  /** `isForLayer`: something that was open took the press. */
  function press(event: KeyboardEvent, { isForLayer }: { isForLayer: boolean }): void {
    const isMeant = isInComposer(event) && !event.defaultPrevented && !isForLayer && !isImeComposing(event)
    const sessionId = isMeant ? findWorkingSession(event.target) : null
    if (!sessionId) return clear()
    event.preventDefault()
    const isSecond = armed?.sessionId === sessionId && Date.now() < armed.expiresAt
    if (!isSecond) return arm(sessionId)
    clear()
    if (!isWorking(sessionId)) return stopBeforeStart(sessionId)
    abortSessionRun(sessionId, { isByUser: true })
  }

  return { press, clear }
}

/** The session of the chat that the element is part of, if the agent works for it or is about to. */
function findWorkingSession(target: EventTarget | null): string | null {
  const sessionId = findPinnedSession(target) ?? useSessionUiStore.getState().currentSessionId ?? findStartingSession()
  return sessionId && (isWorking(sessionId) || findUnshownMessage(sessionId)) ? sessionId : null
}

function isWorking(sessionId: string): boolean {
  return (getSessionStatusType(sessionId) ?? 'idle') !== 'idle'
}

// ---- before the agent has begun

/** The session that is made from the draft on screen: its first message names it. */
function findStartingSession(): string | undefined {
  return useOutbox.getState().messages.find(({ draft }) => draft && isDraftShown(draft))?.draft?.sessionId
}

/** The last message for the session that its transcript doesn't have yet. */
function findUnshownMessage(sessionId: string): OutgoingMessage | undefined {
  return useOutbox.getState().messages.findLast(({ state, draft, target }) => {
    return state !== 'shown' && (draft ?? target.identity).sessionId === sessionId
  })
}

/** What is leaving can't be taken back any more: the agent is stopped once it has the message. */
function stopBeforeStart(sessionId: string): void {
  const message = findUnshownMessage(sessionId)
  if (!message) return
  if (message.state !== 'leaving') return takeBackMessage(message.id)
  void findOutboxEntry(message.id)?.ended.then(() => isWorking(sessionId) && abortSessionRun(sessionId))
}
