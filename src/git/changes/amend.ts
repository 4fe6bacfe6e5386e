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
    if (amended) stopAmending(directory, true)
    changeCommitWork(key, { amended: { commit, message, aside: getCommitWork(key).message || undefined }, message })
  } catch (error) {
    toast.failure(translateNow('gitView.commit.amendFailed'), error)
  }
}

/**
 * `isOver`: another commit is the last one by now. That stops people while they type, so what they have typed stays, too. It comes
 * last: that is where they go on typing.
 */
export function stopAmending(directory: string, isOver = false): void {
  const key = commitKey(directory)
  const { message, amended } = getCommitWork(key)
  const typed = message === amended?.message ? '' : message
  const aside = amended?.aside ?? ''
  changeCommitWork(key, { amended: null, message: isOver ? [aside, typed].filter(Boolean).join('\n\n') : aside || typed })
}
