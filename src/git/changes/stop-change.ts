import { gitSuccessSchema } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { callServer } from '../../runtime/call-server'
import { toast } from '../../ui/toast'

/**
 * Ends what git is doing to this checkout, with the hooks that it has started. The call that began it then fails. Never rejects: the
 * user is told.
 */
export async function stopGitChange(directory: string): Promise<void> {
  await callServer('/api/git/stop', gitSuccessSchema, { method: 'POST', directory }).catch((error: Error) => {
    toast.failure(translateNow('gitView.transfer.cancelFailed'), error)
  })
}
