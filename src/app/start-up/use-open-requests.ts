/*
 * Turns window events, service worker messages and requests stored by the shell into opened
 * sessions or drafts. The opening code is loaded at the first request that needs it. One abort
 * signal takes all listeners off together.
 */
import { useEffect } from 'react'
import { takePendingOpenSessionRequests } from '../../runtime/desktop-windows'
import { isDesktopShell } from '../../runtime/platform'
import { openSessionTarget } from '../../sessions/open-session-target'
import { noteWatchedChat } from '../../sync/activity/session-notification-store'
import { lateModule, loadAnyway } from '../../ui/late-module'
import type { Detail } from './open-requests'

// Hosts, notifications and other parts of the page open sessions by events on the window.

const lateRequests = lateModule(() => import('./open-requests'), { isUrgent: true })

/**
 * Keys are the event names as they are registered on the window, and service worker messages use
 * the same table.
 */
const listeners: Record<string, (detail: Detail) => unknown> = {
  'morvalen:open-session': async (detail) => (await loadAnyway(lateRequests)).openSession(detail),
  'morvalen:open-draft-session': async (detail) => (await loadAnyway(lateRequests)).openDraft(detail),
  'morvalen:open-mini-chat': async () => (await loadAnyway(lateRequests)).openMiniChat(),
  focus: noteWatchedChat,
}

/** Without an answer the service worker loads the page anew. */
function openFromNotification({ data, ports }: MessageEvent<{ type?: string; detail?: Detail }>): void {
  if (data.type !== 'morvalen:open-session' || !data.detail) return
  // The reply goes out before the opening starts, so loading the module can't hold it up.
  ports[0]?.postMessage(null)
  listeners[data.type]!(data.detail)
}

/** Opens what others ask for, also what they asked for before this window could listen. */
export function useOpenRequests(): void {
  useEffect(() => {
    const stopped = new AbortController()
    for (const [event, listen] of Object.entries(listeners)) {
      // Plain events such as `focus` carry no detail, and the listeners get an empty object
      // instead.
      const listener = (sent: Event) => void listen(((sent as CustomEvent<unknown>).detail ?? {}) as Detail)
      window.addEventListener(event, listener, { signal: stopped.signal })
    }
    // Browsers leave `serviceWorker` undefined on insecure origins, hence the cast.
    const workers = navigator.serviceWorker as ServiceWorkerContainer | undefined
    workers?.addEventListener('message', openFromNotification, { signal: stopped.signal })
    void takePendingOpenSessionRequests().then(async (requests) => {
      // One after the other, so that they open in the order asked; a small window's leftover words
      // come last.
      for (const { sessionId, messageId } of requests) await openSessionTarget(sessionId, messageId)
      if (isDesktopShell()) await (await loadAnyway(lateRequests)).goOnForSmallWindow()
    })
    return () => stopped.abort()
  }, [])
}
