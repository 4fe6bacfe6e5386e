/*
 * Carries out what extensions offer in menus and as typed commands, and builds the payloads that
 * tell them of a message or a session. An action either opens the extension's surface with the
 * payload handed over, or runs in the background, where only a failure is reported. A command also
 * runs in the background, and its item goes to the composer found beforehand. Payloads of sessions
 * are read page by page and then cut to size by `fitMessages`.
 */
import { type Guest, isGuestActive } from '../../contract/extensions'
import { messageTextOfParts } from '../../chat/context/plain-text'
import { translateNow } from '../../i18n/translate-now'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { setCurrentSession } from '../../sessions/current-session'
import { pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import type { ActionPayload } from '../frames/frame-messages'
import { runInBackground } from '../places/background-runs'
import { findActiveGuest, findGuest } from '../state/guests-store'
import { handItem } from '../state/handed-items'
import { attachItem, findComposer } from './composer'

export type GuestAction = Guest['actions'][number]

const longestText = 100_000
/** In characters of its JSON text. */
const largestPayload = 256 * 1024
const messagesPerPage = 100

/** What the user has chosen in a menu. It does nothing when the extension is another one by now. */
export async function runExtensionAction({ id, filesKey, name }: Guest, action: GuestAction, payload: ActionPayload): Promise<void> {
  // Taken before the wait, so that the end of the run can be told apart from one under another
  // connection.
  const runtime = captureRuntime()
  const guest = findGuest(id)
  // The menu may have been built from an older state: the extension must still be there, with the
  // same `filesKey`, and active.
  if (!guest || guest.filesKey !== filesKey || !isGuestActive(guest)) return
  const { directory, sessionId } = payload
  if (action.mode === 'open') {
    if (!directory) return
    showChat()
    setCurrentSession(sessionId, directory)
    // Handed over before the surface is shown, so the payload is already there when the extension
    // comes up.
    handItem(id, directory, payload)
    useUIStore.getState().showContextSurface(directory, pluginSurfaceMode(id))
    return
  }
  const outcome = await runInBackground({ guestId: id, directory, sessionId }, { type: 'action', payload })
  // After a change of connection a failure is dropped without a toast.
  if (outcome.ok || !runtime.isCurrent()) return
  toast.error(translateNow('contextPanel.plugin.actionFailed', { name, action: action.label }), {
    description: outcome.error ?? translateNow('contextPanel.plugin.actionUnavailable', { name }),
  })
}

type CommandPlace = { sessionId: string | null; directory: string | null }

/** A command that was typed as a message. What comes back is attached to the message that is written in the same place. False: nothing did. */
export async function runExtensionCommand(
  { id, name }: Guest,
  command: string,
  args: string,
  { sessionId, directory }: CommandPlace,
): Promise<boolean> {
  // Looked up before the run: the item goes to the place where the command was typed, even if the
  // user has moved on meanwhile.
  const { contextTarget } = findComposer(sessionId, directory)
  const outcome = await runInBackground({ guestId: id, directory, sessionId }, { type: 'resolve', payload: { command, args } })
  if (outcome.ok && outcome.item) attachItem(contextTarget, id, outcome.item)
  else if (outcome.ok) toast.info(translateNow('chat.chatInput.toast.guestCommandNothing', { name }))
  else {
    toast.error(translateNow('chat.chatInput.toast.guestCommandFailed', { command: `/${command}` }), {
      description: outcome.error ?? translateNow('contextPanel.plugin.actionUnavailable', { name }),
    })
  }
  return outcome.ok && outcome.item !== null
}

export function messagePayload(
  action: GuestAction,
  session: SessionRecord,
  message: { id: string; role: 'user' | 'assistant' },
  text: string,
): ActionPayload {
  return { kind: 'message', ...aboutSession(action, session), messageId: message.id, role: message.role, text: text.slice(0, longestText) }
}

/** With the conversation where the action asks for it and the user has approved that: its newest part, as much as fits. */
export async function sessionPayload(guestId: string, action: GuestAction, session: SessionRecord): Promise<ActionPayload> {
  const base = { kind: 'session' as const, ...aboutSession(action, session) }
  // Without the wish or the right, the payload has no `messages` at all, which differs from an
  // empty list. The right is read from the present state of the extension, not from the action.
  if (!action.payload?.includes('messages') || !findActiveGuest(guestId)?.granted.includes('conversation')) return base
  const messages: SentMessage[] = []
  let size = 0
  // The first page is asked for without a cursor, each later one with that of the page before.
  // With pages of 150,000 characters the second is still fetched, as 150,000 is below 262,144; at
  // 300,000 the loop ends and `fitMessages` drops the surplus.
  for (let cursor: string | undefined; size <= largestPayload;) {
    const page = await opencodeClient.getSessionMessages(
      session.id,
      { limit: messagesPerPage, cursor, partShells: true },
      session.directory,
    )
    const older = page.items.flatMap((message) => describeMessage(message) ?? [])
    // Later pages hold older messages, so they go in front; `fitMessages` relies on the oldest
    // being first.
    messages.unshift(...older)
    size += JSON.stringify(older).length
    cursor = page.cursor.next
    if (!cursor) break
  }
  return fitMessages(base, messages)
}

function aboutSession(action: GuestAction, { id, title, directory }: SessionRecord) {
  // A title that is missing or blank gives way to the id, and an empty directory becomes null.
  return { action: action.id, sessionId: id, sessionTitle: title?.trim() || id, directory: directory || null }
}

type SessionPayload = Extract<ActionPayload, { kind: 'session' }>
type SentMessage = NonNullable<SessionPayload['messages']>[number]

function describeMessage({ info, parts }: MessageWithParts): SentMessage | null {
  const { id, role } = info
  if (role !== 'user' && role !== 'assistant') return null
  // A message without any text is left out, as are those of other roles.
  const text = messageTextOfParts(parts).slice(0, longestText)
  return text ? { id, role, text, createdAt: info.time.created } : null
}

/** Drops the oldest ones until the rest fits. */
export function fitMessages(base: SessionPayload, messages: readonly SentMessage[], most = largestPayload): SessionPayload {
  // One more for the comma between messages.
  const sizes = messages.map((message) => JSON.stringify(message).length + 1)
  // The flag `truncated` is counted from the start, so adding it later cannot exceed the limit.
  let size = JSON.stringify({ ...base, messages: [], truncated: true }).length + sizes.reduce((sum, one) => sum + one, 0)
  let first = 0
  // With a base of 100, messages of 40, 50 and 60 and a limit of 200, `size` starts at 100 + 41 +
  // 51 + 61 = 253. It falls to 212 and then 161, so only the last message stays. If even that one
  // is too large, the list is empty and `truncated` is set.
  while (first < messages.length && size > most) size -= sizes[first++]!
  return { ...base, messages: messages.slice(first), ...(first > 0 && { truncated: true as const }) }
}
