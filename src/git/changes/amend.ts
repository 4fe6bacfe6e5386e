import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'
import { getCommitDetails } from '../history/history-api'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'

/** The next commit takes the place of the last one, whose message comes into the field. What is written there waits meanwhile. */
export async function beginAmending(directory: string, commit: string): Promise<void> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  try {
    const message = (await getCommitDetails(directory, commit)).message.trim()
    const { amended, running } = getCommitWork(key)
    // Another click was quicker, or there is about to be another last commit.
    if (!runtime.isCurrent() || amended?.commit === commit || running === 'commit') return
    if (amended) stopAmending(directory)
    changeCommitWork(key, { amended: { commit, message, aside: getCommitWork(key).message || undefined }, message })
  } catch (error) {
    toast.failure(translateNow('gitView.commit.amendFailed'), error)
  }
}

export function stopAmending(directory: string): void {
  const key = commitKey(directory)
  const { message, amended } = getCommitWork(key)
  changeCommitWork(key, { amended: null, message: amended?.aside ?? (message === amended?.message ? '' : message) })
}
