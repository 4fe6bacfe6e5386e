import type { ChangedFile, GitStatus } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { pathBaseName } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'
import { generateCommitMessage } from './generate-message'
import { settleIndexMoves } from './index-queue'

type FilesToCommit = { files: readonly ChangedFile[]; areStaged: boolean }

/** Fills the field of the message. Who goes on typing meanwhile keeps their text. */
export async function writeCommitMessage(
  directory: string,
  { commit: after, current: branch, behind }: GitStatus,
  { files, areStaged }: FilesToCommit,
): Promise<void> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  const { message, running } = getCommitWork(key)
  if (running) return
  changeCommitWork(key, { running: 'generate' })
  try {
    await settleIndexMoves(directory)
    runtime.assertCurrent()
    const { subject, highlights } = await generateCommitMessage(directory, files, areStaged)
    const isUntouched = getCommitWork(key).message === message
    changeCommitWork(key, {
      running: null,
      highlights,
      ...(isUntouched && { message: subject, written: { message: subject, after, branch, behind } }),
    })
    if (!isUntouched) toast.info(translateNow('gitView.commit.generateKept'), { description: subject, duration: Infinity })
    else offerReplacedMessage(message, () => changeCommitWork(key, { message }))
  } catch (error) {
    changeCommitWork(key, { running: null })
    // By now another project may be shown.
    toast.failure(translateNow('gitView.commit.generateFailedIn', { folder: pathBaseName(directory) }), error)
  }
}

/** What somebody has written themselves comes back, should they want it. */
export function offerReplacedMessage(replaced: string, putBack: () => void): void {
  if (!replaced.trim()) return
  toast.info(translateNow('gitView.commit.generateReplaced'), {
    action: { label: translateNow('gitView.commit.generateUndo'), onClick: putBack },
  })
}
