import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'
import { getCommitDetails } from '../history/history-api'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'

/** The next commit takes the place of the last one. Its message comes into the field, unless something is written there. */
export async function beginAmending(directory: string, commit: string): Promise<void> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  try {
    const message = (await getCommitDetails(directory, commit)).message.trim()
    if (runtime.isCurrent()) changeCommitWork(key, { amended: { commit, message }, message: getCommitWork(key).message || message })
  } catch (error) {
    toast.failure(translateNow('gitView.commit.amendFailed'), error)
  }
}

export function stopAmending(directory: string): void {
  const key = commitKey(directory)
  const { message, amended } = getCommitWork(key)
  changeCommitWork(key, { amended: null, message: message === amended?.message ? '' : message })
}
