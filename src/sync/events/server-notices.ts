import { translateNow } from '../../i18n/translate-now'
import { getRuntimeKey } from '../../runtime/endpoint'
import { type EventProperties, followEvent } from './event-followers'
import { lateWork } from '../late-work'
import { dismissToast, openSession, showError, showInfo } from '../toasts'
import { hasPageFocus, isSessionInSight } from '../activity/viewed-sessions'

type Notice = EventProperties<'morvalen.notification'>

/** A notice to be shown outside the page. `requireHidden`: not while the user looks at the page. */
export type HostNotice = Pick<Notice, 'kind' | 'title' | 'body' | 'tag' | 'sessionId'> & {
  directory?: string
  runtimeKey: string
  requireHidden: boolean
}

let deliver: ((notice: HostNotice) => Promise<unknown>) | null = null

/** Whatever can reach the user outside the page enters itself here. */
export function registerNoticeDelivery(delivery: (notice: HostNotice) => Promise<unknown>): void {
  deliver = delivery
}

const restartKind = 'opencode-restart-interrupted'
/** The session that the notice of a restart names. Once it works again, the notice has nothing more to say. */
let interruptedSessionId: string | undefined

followEvent('session.status', ({ sessionID, status }) => {
  if (sessionID !== interruptedSessionId || status.type === 'idle') return
  interruptedSessionId = undefined
  dismissToast(restartKind)
})

/** The server has something to tell the user. */
export async function handleServerNotice(sent: Notice, eventDirectory: string): Promise<void> {
  const runtimeKey = getRuntimeKey()
  // With all that the server can say. A notice of the first moments waits for it.
  const words = lateWork.get() ?? (await lateWork.load())
  const notice = words?.wordNotice(sent) ?? sent
  const { kind, title, body, tag, sessionId } = notice
  const directory = notice.directory || (eventDirectory === 'global' ? '' : eventDirectory)
  if (kind === restartKind && title) {
    interruptedSessionId = sessionId
    showInfo(title, {
      id: kind,
      description: body,
      duration: Infinity,
      ...(sessionId &&
        directory &&
        !isSessionInSight(directory, sessionId) && {
          action: {
            label: translateNow('chat.toast.opencodeRestartInterrupted.openSession'),
            onClick: () => openSession(sessionId, directory, runtimeKey),
          },
        }),
    })
  } else if (notice.showWhenFocused && hasPageFocus() && (title || body)) {
    const show = kind === 'error' ? showError : showInfo
    show(title || body!, { ...(tag && { id: tag }), ...(title && body && { description: body }) })
  }

  const isDelivered = notice.desktopNotificationDelivered || notice.desktopStdoutActive
  if (!deliver || (isDelivered && runtimeKey === 'local')) return
  const requireHidden = kind === 'plugin' || notice.requireHidden === true
  const told = { kind, title, body, tag, sessionId, ...(directory && { directory }), runtimeKey, requireHidden }
  deliver(told).catch((error: unknown) => {
    console.error('[notifications] failed to dispatch UI notification', error)
  })
}
