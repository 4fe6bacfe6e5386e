import { translateNow } from '../i18n/translate-now'
import { captureRuntime, type RuntimeGuard } from '../runtime/runtime-guard'
import { openInChat } from '../shell/show-chat'
import { isSessionInSight } from '../sync/activity/viewed-sessions'
import { openSession } from '../sync/toasts'
import { isTerminalElement } from '../ui/terminal-element'
import { toast } from '../ui/toast'
import { setCurrentSession } from './current-session'
import { useSessionUiStore } from './session-ui-store'

// Some actions end with a session on screen, but only after a wait for the server. Whoever has gone on by then, to another
// chat or with a sentence, must not be moved: the rest of it would land in the wrong place.

let inputCount = 0
const inputEvents = ['input', 'keydown'] as const

function noteInput({ type, target }: Event): void {
  // A terminal takes its keys before they become text.
  if (type === 'keydown' && !(target instanceof Element && isTerminalElement(target))) return
  inputCount += 1
  for (const event of inputEvents) window.removeEventListener(event, noteInput, true)
}

/** What is typed into a page inside of this one nobody hears here. */
const findFrame = () => globalThis.document?.activeElement?.closest('iframe, webview') ?? null

export type Attention = {
  /** Of the server that the action was for. */
  runtime: RuntimeGuard
  /** The rest of what the user writes would go along to wherever the window goes now. */
  hasTyped(): boolean
  /** The user shows another chat or server by now, or has written something since. */
  hasMoved(): boolean
}

/** Every action that may open a session after a wait takes one of these when it is started. */
export function noteAttention(): Attention {
  const runtime = captureRuntime()
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  const [inputsBefore, frameBefore] = [inputCount, findFrame()]
  // The first input says it all: nobody else has to be asked about each letter.
  for (const event of inputEvents) globalThis.window?.addEventListener(event, noteInput, true)
  const hasTyped = () => {
    const frame = findFrame()
    return inputCount !== inputsBefore || (frame !== null && frame !== frameBefore)
  }
  return {
    runtime,
    hasTyped,
    hasMoved() {
      const now = useSessionUiStore.getState()
      const isElsewhere = now.currentSessionId !== currentSessionId || now.newSessionDraft.draftId !== newSessionDraft.draftId
      return !runtime.isCurrent() || isElsewhere || hasTyped()
    },
  }
}

/** Shows the session an action has led to, or, to somebody who has gone on, a notice that leads there. `text` says what was done. */
export function openSessionFor(attention: Attention, session: { id: string; directory?: string | null }, text: string): void {
  const { runtime } = attention
  const open = () => setCurrentSession(session.id, session.directory)
  if (!attention.hasMoved()) {
    open()
    return void toast.success(text)
  }
  // The window may have gone there by itself, from a session that is archived now.
  if (runtime.isCurrent() && isSessionInSight(session.directory ?? '', session.id)) return void toast.success(text)
  const onClick = () => {
    if (runtime.isCurrent()) return openInChat(open)
    return openSession(session.id, session.directory ?? '', runtime.runtimeKey)
  }
  toast.success(text, { duration: 10_000, action: { label: translateNow('common.open'), onClick } })
}
