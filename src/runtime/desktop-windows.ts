import { isRecord } from '../lib/is-record'
import { invokeDesktopCommand } from './desktop-bridge'
import { runtimeState } from './endpoint-state'
import { isDesktopShell } from './platform'

// What the windows of the desktop shell ask of it, and tell each other through it. Elsewhere nothing happens.

// ---- the start

/** Whether what covers the window while it starts may go: in the desktop shell only with a server to start on. */
export function isStartupGateOpen(start: { isDesktopShell: boolean; bootOutcomeKnown: boolean }): boolean {
  return !start.isDesktopShell || start.bootOutcomeKnown
}

/** Whether the shell itself has to start the window anew once OpenCode's command-line tool is there. */
export function shouldUseDesktopCliRecovery(start: { isDesktopShell: boolean; isDesktopLocalOriginActive: boolean }): boolean {
  return start.isDesktopShell && start.isDesktopLocalOriginActive
}

/** Starts the main window anew on the server that is saved as its default. False when that didn't happen. */
export async function restartToDefaultHost(): Promise<boolean> {
  const answer = await ask('desktop_restart_to_default_host')
  return answer?.started === true
}

// ---- sessions

export type OpenRequest = { sessionId: string; messageId: string | null }

/** What was to be opened before the window could listen. The shell names each request once. */
export async function takePendingOpenSessionRequests(): Promise<OpenRequest[]> {
  const answer = await ask('desktop_take_open_requests')
  const requests = Array.isArray(answer?.requests) ? answer.requests : []
  return requests.filter(isRecord).flatMap(({ sessionId, messageId }) => {
    const id = typeof sessionId === 'string' ? sessionId.trim() : ''
    return id ? { sessionId: id, messageId: typeof messageId === 'string' ? messageId : null } : []
  })
}

/**
 * Hands on the links of other servers that are opened on this computer, also those from before. The shell names each once: what `mayTake`
 * refuses is left for the next who follows them. Answers how to stop.
 */
export function followConnectLinks(open: (link: string) => unknown, mayTake = () => true): () => void {
  if (!isDesktopShell()) return () => {}
  const take = async () => {
    if (mayTake()) for (const link of await takeOpenedConnectLinks()) await open(link)
  }
  window.addEventListener('morvalen:host-actions-ready', take)
  void take()
  return () => window.removeEventListener('morvalen:host-actions-ready', take)
}

async function takeOpenedConnectLinks(): Promise<string[]> {
  const answer = await ask('desktop_take_host_actions')
  const actions = Array.isArray(answer?.actions) ? answer.actions : []
  return actions.filter(isRecord).flatMap(({ url }) => (typeof url === 'string' ? [url] : []))
}

/** Answers true when a window that works with that server took the session over. */
export async function openSessionInOtherRuntime(runtimeKey: string, sessionId: string): Promise<boolean> {
  const answer = await ask('desktop_open_session_in_runtime', { runtimeKey, sessionId })
  return answer?.opened === true
}

/** The fields that give a new window this window's server. */
export function miniChatWindowArgs(): Record<string, unknown> {
  const { runtimeKey, apiBaseUrl, clientToken, headers } = runtimeState()
  const hostId = /^host:(.+)$/.exec(runtimeKey)?.[1]
  return {
    runtimeKey,
    apiBaseUrl,
    ...(clientToken && { clientToken }),
    ...(Object.keys(headers).length > 0 && { requestHeaders: headers }),
    // A tunnel belongs to one window: the other finds its own way to the host. It also gets the same key by this, under which both
    // keep what is typed.
    ...(hostId && { relayHostId: hostId }),
  }
}

// ---- the window itself

export async function setDesktopWindowTitle(title: string): Promise<void> {
  await ask('desktop_set_window_title', { title })
}

/** Null outside the desktop shell, when the shell fails and when it has nothing to say. */
async function ask(command: string, args?: Record<string, unknown>): Promise<Record<string, unknown> | null> {
  if (!isDesktopShell()) return null
  const answer = await invokeDesktopCommand(command, args).catch(() => null)
  return isRecord(answer) ? answer : null
}
