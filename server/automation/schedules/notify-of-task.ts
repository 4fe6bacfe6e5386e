/*
 * Tells the user how a scheduled task went, unless the setting for that kind of notice is off. The
 * tag comes from the task's id alone, so all notices of one task share it.
 */
import { wordNotice } from '../../../src/contract/notifications'
import { readSetting } from '../../../src/contract/settings'
import type { ServerText } from '../../../src/contract/write-server-text'
import type { Services } from '../../services'
import type { StoredTask, TaskWork } from './task-store'

/**
 * Without `run` the notice carries neither a session nor a directory.
 */
export function notifyOfTask(
  { notifier, settings }: Services,
  { id }: StoredTask,
  { name }: Pick<TaskWork, 'name'>,
  kind: 'error' | 'completion',
  body: ServerText,
  run?: { sessionId: string; directory: string },
): void {
  if (!readSetting(settings.read(), kind === 'error' ? 'notifyOnError' : 'notifyOnCompletion')) return
  const words = wordNotice({ key: 'server.notice.scheduledTask', values: { name } }, body)
  notifier.notify({
    kind,
    ...words,
    tag: `scheduled-${id}`,
    sessionId: run?.sessionId,
    directory: run?.directory,
    // A run that never began has no chat in which its user would see that.
    showWhenFocused: kind === 'error',
  })
}
