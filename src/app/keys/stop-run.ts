import { findPinnedSession } from '../../sessions/chat-scope'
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
    abortSessionRun(sessionId, { isByUser: true })
  }

  return { press, clear }
}

/** The session of the chat that the element is part of, if the agent works for it. */
function findWorkingSession(target: EventTarget | null): string | null {
  const sessionId = findPinnedSession(target) ?? useSessionUiStore.getState().currentSessionId
  return sessionId && isWorking(sessionId) ? sessionId : null
}

function isWorking(sessionId: string): boolean {
  return (getSessionStatusType(sessionId) ?? 'idle') !== 'idle'
}
