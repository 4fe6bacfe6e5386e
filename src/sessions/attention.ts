import { translateNow } from '../i18n/translate-now'
import { openInChat } from '../shell/show-chat'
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
  /** The user shows another chat by now, or has written something since. */
  hasMoved(): boolean
}

/** Every action that may open a session after a wait takes one of these when it is started. */
export function noteAttention(): Attention {
  const { currentSessionId, newSessionDraft } = useSessionUiStore.getState()
  const [inputsBefore, frameBefore] = [inputCount, findFrame()]
  // The first input says it all: nobody else has to be asked about each letter.
  for (const event of inputEvents) globalThis.window?.addEventListener(event, noteInput, true)
  return {
    hasMoved() {
      const now = useSessionUiStore.getState()
      const isElsewhere = now.currentSessionId !== currentSessionId || now.newSessionDraft.draftId !== newSessionDraft.draftId
      const frame = findFrame()
      return isElsewhere || inputCount !== inputsBefore || (frame !== null && frame !== frameBefore)
    },
  }
}

/** Shows the session an action has led to, or, to somebody who has gone on, a notice that leads there. `text` says what was done. */
export function openSessionFor(attention: Attention, session: { id: string; directory?: string | null }, text: string): void {
  const open = () => setCurrentSession(session.id, session.directory)
  if (!attention.hasMoved()) {
    open()
    toast.success(text)
  } else toast.success(text, { duration: 10_000, action: { label: translateNow('common.open'), onClick: () => void openInChat(open) } })
}
