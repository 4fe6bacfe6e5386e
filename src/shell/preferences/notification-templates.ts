import type { SettingValue } from '../../contract/settings'

/** Texts of notices by their kind. An empty text means the built-in one. */
export type NotificationTemplates = SettingValue<'notificationTemplates'>

const formerTemplates = {
  completion: { title: '{agent_name} is ready', message: '{last_message}' },
  error: { title: 'Tool error', message: '{last_message}' },
  question: { title: '{agent_name} needs input', message: '{last_message}' },
  subtask: { title: 'Subtask complete', message: '{last_message}' },
} satisfies NotificationTemplates

/** Whether stored texts are the defaults of earlier versions, which were written out, and not texts of the user's. */
export function isDefaultNotificationTemplate(templates: unknown): boolean {
  const stored = templates as Partial<Record<string, { title?: unknown; message?: unknown }>> | null | undefined
  return Object.entries(formerTemplates).every(
    ([kind, { title, message }]) => stored?.[kind]?.title === title && stored[kind].message === message,
  )
}
