import { translateNow } from '../../i18n/translate-now'
import { writeServerTextNow } from '../../i18n/write-server-text'
import { getRuntimeKey } from '../../runtime/endpoint'
import { type EventProperties, followEvent } from './event-followers'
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
/** Named like this, all of them belong to the texts of the first screen: a notice can come at any moment. */
const texts = 'server'
/** The session that the notice of a restart names. Once it works again, the notice has nothing more to say. */
let interruptedSessionId: string | undefined

followEvent('session.status', ({ sessionID, status }) => {
  if (sessionID !== interruptedSessionId || status.type === 'idle') return
  interruptedSessionId = undefined
  dismissToast(restartKind)
})

/** The server sends that of a restart without words. Whoever looks at the page reads them there. */
function completeNotice(notice: Notice): Notice {
  const { kind, texts: own } = notice
  if (kind !== restartKind) return own ? { ...notice, title: writeServerTextNow(own.title), body: writeServerTextNow(own.body) } : notice
  const title = translateNow(`${texts}.notice.opencodeRestarted`)
  return { ...notice, title, body: translateNow(`${texts}.notice.agentStopped`), tag: restartKind, requireHidden: true }
}

/** The server has something to tell the user. */
export function handleServerNotice(sent: Notice, eventDirectory: string): void {
  const notice = completeNotice(sent)
  const { kind, title, body, tag, sessionId } = notice
  const runtimeKey = getRuntimeKey()
  const directory = notice.directory || (eventDirectory === 'global' ? '' : eventDirectory)
  if (kind === restartKind) {
    interruptedSessionId = sessionId
    showInfo(title!, {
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
