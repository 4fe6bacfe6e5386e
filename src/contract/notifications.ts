import type { SettingValue } from './settings'

type Templates = SettingValue<'notificationTemplates'>

/** What happens in a session that the user may want to hear of. */
export type SessionNoticeKind = keyof Templates

/** For a session that ended with the OpenCode it was at work in. */
export const opencodeRestartTexts = {
  title: 'OpenCode was restarted',
  body: 'The agent was at work and has stopped. Tell it to go on when you are ready.',
}

/** Used wherever the user's own template is empty. */
export const builtInNotificationTexts: Templates = {
  completion: { title: 'Done: {session_name}', message: '{last_message}' },
  subtask: { title: 'Subtask done: {session_name}', message: '{last_message}' },
  error: { title: 'Failed: {session_name}', message: '{last_message}' },
  question: { title: 'Waits for you: {session_name}', message: '{last_message}' },
}
