import { type ServerTextKey, writeInEnglish } from './server-texts'
import type { ServerText } from './write-server-text'
import type { SettingValue } from './settings'

type Templates = SettingValue<'notificationTemplates'>

/** What happens in a session that the user may want to hear of. */
export type SessionNoticeKind = keyof Templates

/** Used wherever the user's own template is empty. */
export const builtInTitles = {
  completion: 'server.notice.completion',
  subtask: 'server.notice.subtask',
  error: 'server.notice.error',
  question: 'server.notice.question',
} as const satisfies Record<SessionNoticeKind, ServerTextKey>
export const builtInMessage = '{last_message}'

/** `texts` is what windows and devices write in their own language; `title` and `body` say it in English. */
export type NoticeWords = { title: string; body: string; texts?: { title: ServerText; body: ServerText } }

export function wordNotice(title: ServerText, body: ServerText): NoticeWords {
  const words = { title: writeInEnglish(title), body: writeInEnglish(body) }
  return typeof title === 'string' && typeof body === 'string' ? words : { ...words, texts: { title, body } }
}
