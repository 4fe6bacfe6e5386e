/*
 * Turns a notice from the server into a toast in the page, a delivery outside it, or both. The two
 * are decided separately: the toast by kind and focus, the delivery by what the desktop has
 * already shown. Without a registered delivery, toasts are all there is.
 */
import { getRuntimeKey } from '../runtime/endpoint'
import type { EventProperties } from './event-followers'
import { openSession, showError, showInfo, text } from './toasts'
import { hasPageFocus } from './viewed-sessions'

type Notice = EventProperties<'morvalen.notification'>

/** A notice to be shown outside the page. `requireHidden`: not while the user looks at the page. */
export type HostNotice = Pick<Notice, 'kind' | 'title' | 'body' | 'tag' | 'sessionId'> & {
  directory?: string
  runtimeKey: string
  requireHidden: boolean
}

/**
 * There is one place only: a later registration replaces the earlier one.
 */
let deliver: ((notice: HostNotice) => Promise<unknown>) | null = null

/** Who can reach the user outside the page enters itself here. */
export function registerNoticeDelivery(delivery: (notice: HostNotice) => Promise<unknown>): void {
  deliver = delivery
}

/** The server has something to tell the user. */
export function handleServerNotice(notice: Notice, eventDirectory: string): void {
  const { kind, title, body, tag, sessionId } = notice
  const runtimeKey = getRuntimeKey()
  // An event from 'global' belongs to no folder. The directory is then empty, which leaves out the
  // button and the field in the delivered notice.
  const directory = notice.directory || (eventDirectory === 'global' ? '' : eventDirectory)
  if (kind === 'opencode-restart-interrupted') {
    showInfo(text('chat.toast.opencodeRestartInterrupted.title'), {
      id: kind,
      description: text('chat.toast.opencodeRestartInterrupted.description'),
      duration: Infinity,
      ...(sessionId && directory && {
        action: {
          label: text('chat.toast.opencodeRestartInterrupted.openSession'),
          onClick: () => openSession(sessionId, directory, runtimeKey),
        },
      }),
    })
  } else if (notice.showWhenFocused && hasPageFocus() && (title || body)) {
    const show = kind === 'error' ? showError : showInfo
    // A body without a title moves up to be the title, and is not repeated as description.
    show(title || body!, { ...(tag && { id: tag }), ...(title && body && { description: body }) })
  }

  const isDelivered = notice.desktopNotificationDelivered || notice.desktopStdoutActive
  // What the desktop has shown counts only for the 'local' server; notices of other servers are
  // delivered regardless.
  if (!deliver || (isDelivered && runtimeKey === 'local')) return
  const requireHidden = kind === 'plugin' || notice.requireHidden === true
  const told = { kind, title, body, tag, sessionId, ...(directory && { directory }), runtimeKey, requireHidden }
  deliver(told).catch((error: unknown) => {
    console.error('[notifications] failed to dispatch UI notification', error)
  })
}
