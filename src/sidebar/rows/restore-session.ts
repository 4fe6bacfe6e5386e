/*
 * Brings a session back from the archive and tells in a toast whether it worked, naming the
 * project if one was reopened for it.
 */
import { translateNow as t } from '../../i18n/translate-now'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { returnFromArchive } from '../../sessions/operations/return-from-archive'
import { toast } from '../../ui/toast'
import { describeFailureOf } from '../describe-session-failure'

export async function restoreSession(session: SessionRecord): Promise<void> {
  const runtime = captureRuntime()
  const { failedIds, reopened } = await returnFromArchive(session)
  // If the runtime has changed during the wait, neither toast appears: the result belongs to the
  // former one.
  if (!runtime.isCurrent()) return
  if (failedIds.length === 0) {
    const description = reopened?.label && t('sessions.sidebar.session.restore.projectReopened', { project: reopened.label })
    toast.success(t('sessions.sidebar.session.restore.success'), { description })
  } else toast.error(t('sessions.sidebar.session.restore.error'), { description: describeFailureOf(failedIds, t) })
}
