import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'
import { getCommitDetails } from '../history/history-api'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'

/** The next commit takes the place of the last one, whose message comes into the field. What is written there waits meanwhile. */
export async function beginAmending(directory: string, commit: string): Promise<void> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  if (getCommitWork(key).amended?.commit === commit) return
  try {
    const message = (await getCommitDetails(directory, commit)).message.trim()
    const aside = getCommitWork(key).message || undefined
    if (runtime.isCurrent()) changeCommitWork(key, { amended: { commit, message, aside }, message })
  } catch (error) {
    toast.failure(translateNow('gitView.commit.amendFailed'), error)
  }
}

export function stopAmending(directory: string): void {
  const key = commitKey(directory)
  const { message, amended } = getCommitWork(key)
  changeCommitWork(key, { amended: null, message: amended?.aside ?? (message === amended?.message ? '' : message) })
}
