import { useEffect } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { miniChatWindowArgs, openSessionInOtherRuntime, takePendingOpenSessionRequests } from '../../runtime/desktop-windows'
import { getRuntimeKey, isTransientRuntimeKey } from '../../runtime/endpoint'
import { isDesktopShell } from '../../runtime/platform'
import { type Attention, noteAttention } from '../../sessions/attention'
import { setCurrentSession } from '../../sessions/current-session'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { openSessionTarget } from '../../sessions/open-session-target'
import { openNewSessionDraft, wishOfNewSession } from '../../sessions/drafts/session-draft'
import { returnToChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { noteWatchedChat } from '../../sync/activity/session-notification-store'
import { toast } from '../../ui/toast'

// Hosts, notifications and other parts of the page open sessions by events on the window.

type Detail = Record<string, unknown>

const listeners: Record<string, (detail: Detail) => void> = {
  'morvalen:open-session': (detail) => void openSession(detail),
  'morvalen:open-draft-session': (detail) => void openDraft(detail),
  'morvalen:open-mini-chat': () => {
    // A small window would have no server either, and no way to one.
    if (isTransientRuntimeKey(getRuntimeKey())) return
    const draft = { directory: '', projectId: null, ...miniChatWindowArgs() }
    invokeDesktopCommand('desktop_open_draft_mini_chat_window', draft).catch(() => {})
  },
  focus: noteWatchedChat,
}

function readText(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

/** The window works with that server from now on. Elsewhere the session would count as deleted, and a draft would go astray. */
async function moveTo(runtimeKey: string | null, attention: Attention, again: () => void): Promise<boolean> {
  if (!runtimeKey || runtimeKey === getRuntimeKey()) return true
  return (await import('../../access/servers/return-to-server')).returnToServer(runtimeKey, attention, again)
}

async function openSession(detail: Detail): Promise<void> {
  const { sessionId, directory, runtimeKey, messageId } = detail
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
  await show({ runtimeKey: key ?? null, attention, handed, again }, () => {
    if (folder) setCurrentSession(id, folder)
    else void openSessionTarget(id, readText(messageId))
  })
}

async function openDraft(detail: Detail): Promise<void> {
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
async function goOnForSmallWindow(): Promise<void> {
  const texts = await import('../../chat/composer/content/handed-text').catch(() => null)
  const handed = await texts?.readHandedText()
  if (!handed) return
  const { runtimeKey, directory, sessionId } = handed
  if (sessionId) await openSession({ runtimeKey, directory, sessionId })
  else await openDraft({ runtimeKey, ...(directory === chatsProjectId ? { projectId: directory } : { directory }) })
}

type Request = { runtimeKey: string | null; attention: Attention; handed: Promise<HandedWords>; again: () => void }

/** The words go along, and are kept where this window stays with what it shows. */
async function show({ runtimeKey, attention, handed, again }: Request, open: () => void): Promise<void> {
  const goes = (await returnToChat()) && (await moveTo(runtimeKey, attention, again))
  if (goes) open()
  const text = await handed
  if (goes || !text) return text?.goOn()
  await text.keep()
  toast.info(translateNow('startup.openRequest.textKept'), { duration: 10_000 })
}

/** Without an answer the service worker loads the page anew. */
function openFromNotification({ data, ports }: MessageEvent<{ type?: string; detail?: Detail }>): void {
  if (data.type !== 'morvalen:open-session' || !data.detail) return
  ports[0]?.postMessage(null)
  void openSession(data.detail)
}

/** Opens what others ask for, also what they asked for before this window could listen. */
export function useOpenRequests(): void {
  useEffect(() => {
    const stopped = new AbortController()
    for (const [event, listen] of Object.entries(listeners)) {
      const listener = (sent: Event) => listen(((sent as CustomEvent<unknown>).detail ?? {}) as Detail)
      window.addEventListener(event, listener, { signal: stopped.signal })
    }
    const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
    workers?.addEventListener('message', openFromNotification, { signal: stopped.signal })
    void takePendingOpenSessionRequests().then(async (requests) => {
      for (const { sessionId, messageId } of requests) await openSessionTarget(sessionId, messageId)
      if (isDesktopShell()) await goOnForSmallWindow()
    })
    return () => stopped.abort()
  }, [])
}
