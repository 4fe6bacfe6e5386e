import { translateNow } from '../../i18n/translate-now'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { miniChatWindowArgs, openSessionInOtherRuntime } from '../../runtime/desktop-windows'
import { getRuntimeKey, isTransientRuntimeKey } from '../../runtime/endpoint'
import { type Attention, noteAttention } from '../../sessions/attention'
import { focusChatInput } from '../../sessions/chat-scope'
import { setCurrentSession } from '../../sessions/current-session'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { openSessionTarget } from '../../sessions/open-session-target'
import { openNewSessionDraft, wishOfNewSession } from '../../sessions/drafts/session-draft'
import { returnToChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { focusForKeys } from '../../ui/finger-at-work'
import { toast } from '../../ui/toast'

// What `use-open-requests.ts` hears.

export type Detail = Record<string, unknown>

export function openMiniChat(): void {
  // A small window would have no server either, and no way to one.
  if (isTransientRuntimeKey(getRuntimeKey())) return
  const draft = { directory: '', projectId: null, ...miniChatWindowArgs() }
  invokeDesktopCommand('desktop_open_draft_mini_chat_window', draft).catch(() => {})
}

function readText(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

/** The window works with that server from now on. Elsewhere the session would count as deleted, and a draft would go astray. */
async function moveTo(runtimeKey: string | null, attention: Attention, again: () => void): Promise<boolean> {
  if (!runtimeKey || runtimeKey === getRuntimeKey()) return true
  return (await import('../../access/servers/return-to-server')).returnToServer(runtimeKey, attention, again)
}

export async function openSession(detail: Detail): Promise<void> {
  const { sessionId, directory, runtimeKey, messageId, answer } = detail
  const [id, folder, key] = [sessionId, directory, runtimeKey].map(readText)
  if (!id) return
  const attention = noteAttention()
  const handed = readWords(key)
  // Another window that has that server gets the words by what the browser keeps, or not at all.
  const mayShowElsewhere = useUIStore.getState().persistDraftMessages || !(await handed)
  if (key && key !== getRuntimeKey() && mayShowElsewhere && (await openSessionInOtherRuntime(key, id))) {
    return handed.then((text) => text?.goOn())
  }
  const again = () => void openSession(detail)
  const onFree = typeof answer === 'function' ? (isFree: boolean) => void answer(isFree) : undefined
  await show({ runtimeKey: key ?? null, attention, handed, again, onFree }, () => {
    if (folder) setCurrentSession(id, folder)
    else void openSessionTarget(id, readText(messageId))
  })
}

export async function openDraft(detail: Detail): Promise<void> {
  const { directory, projectId, runtimeKey } = detail
  const [directoryOverride, selectedProjectId, key] = [directory, projectId, runtimeKey].map(readText)
  const again = () => void openDraft(detail)
  await show({ runtimeKey: key ?? null, attention: noteAttention(), handed: readWords(key), again }, () => {
    if (directoryOverride) openNewSessionDraft({ target: 'project', selectedProjectId, directoryOverride, preserveDirectoryOverride: true })
    else openNewSessionDraft(selectedProjectId ? { selectedProjectId } : wishOfNewSession())
  })
}

type HandedWords = { goOn(): Promise<void>; keep(): Promise<void> } | null

/**
 * A small window may have closed for what is asked for, and left its words. They are read before any question: whatever is answered,
 * nobody else has them. Only windows name their server.
 */
async function readWords(runtimeKey: string | null | undefined): Promise<HandedWords> {
  const texts = runtimeKey ? await import('../../chat/composer/content/handed-text').catch(() => null) : null
  const text = await texts?.readHandedText()
  return texts && text ? { goOn: () => texts.goOnWith(text), keep: () => texts.keepForNewSession(text) } : null
}

/** A small window may have closed for this one, which was not there yet: the shell may say nothing of a draft, or of the server. */
export async function goOnForSmallWindow(): Promise<void> {
  const texts = await import('../../chat/composer/content/handed-text').catch(() => null)
  const handed = await texts?.readHandedText()
  if (!handed) return
  const { runtimeKey, directory, sessionId } = handed
  if (sessionId) await openSession({ runtimeKey, directory, sessionId })
  else await openDraft({ runtimeKey, ...(directory === chatsProjectId ? { projectId: directory } : { directory }) })
}

type Request = {
  runtimeKey: string | null
  attention: Attention
  handed: Promise<HandedWords>
  again: () => void
  /** Hears whether the user leaves what is half typed for it. */
  onFree?: (isFree: boolean) => void
}

/** The words go along, and are kept where this window stays with what it shows. */
async function show({ runtimeKey, attention, handed, again, onFree }: Request, open: () => void): Promise<void> {
  const isFree = await returnToChat()
  onFree?.(isFree)
  const goes = isFree && (await moveTo(runtimeKey, attention, again))
  if (goes) {
    open()
    // The notice that was pressed is about to go, and the panel from which its user came may have closed.
    const isInNotice = document.activeElement?.closest('[data-sonner-toaster]')
    if (isInNotice) requestAnimationFrame(() => focusForKeys({ focus: focusChatInput }))
  }
  const text = await handed
  if (goes || !text) return text?.goOn()
  await text.keep()
  toast.info(translateNow('startup.openRequest.textKept'), { duration: 10_000 })
}
