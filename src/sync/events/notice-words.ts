import { translateNow } from '../../i18n/translate-now'
import { writeServerTextNow } from '../../i18n/write-server-text'
import type { EventProperties } from './event-followers'

type Notice = EventProperties<'morvalen.notification'>

/** The notice in the user's language. That of a restart comes without words: whoever looks at the page reads them there. */
export function wordNotice(notice: Notice): Notice {
  const { kind, texts } = notice
  if (kind === 'opencode-restart-interrupted') {
    const title = translateNow('server.notice.opencodeRestarted')
    return { ...notice, title, body: translateNow('server.notice.agentStopped'), tag: kind, requireHidden: true }
  }
  return texts ? { ...notice, title: writeServerTextNow(texts.title), body: writeServerTextNow(texts.body) } : notice
}
