import { gitFailureCodes } from '../../contract/git-changes'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { createGitCommit } from '../api/changes-api'
import { isRepositoryShown } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { filesToCommit } from './changes-rows'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'
import { settleIndexMoves } from './index-queue'

/** Commits what the user sees staged, or else all. What they type meanwhile is for the next commit. Answers the commit, or null. */
export async function commitStaged(directory: string): Promise<string | null> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  const { message, running, amended } = getCommitWork(key)
  const status = useGitStore.getState().directories.get(normalizePath(directory))?.status
  if (running || !status) return null
  const { files, areStaged } = filesToCommit(status, amended !== null)
  changeCommitWork(key, { running: 'commit', failure: null, success: null })
  try {
    await settleIndexMoves(directory)
    runtime.assertCurrent()
    const { branch, commit } = await createGitCommit(directory, {
      message: message.trim(), files: files.map(({ path }) => path), stage: !areStaged, amend: amended?.commit,
    })
    const typed = getCommitWork(key).message
    const next = typed.startsWith(message) ? typed.slice(message.length).trimStart() : typed
    const success = branch === 'HEAD' ? translateNow('gitView.commit.doneDetached') : translateNow('gitView.commit.done', { branch })
    changeCommitWork(key, { running: null, amended: null, highlights: [], message: next, success })
    // The new commit heads the history there, and a toast would lie over the button that pushes it.
    if (!isRepositoryShown(directory)) toast.success(success)
    return commit
  } catch (error) {
    const code = error instanceof ServerCallError ? gitFailureCodes.find((known) => known === error.code) : undefined
    changeCommitWork(key, { running: null, failure: { text: describe(error), code } })
    return null
  }
}

function describe(error: unknown): string {
  return describeFailure(error) ?? translateNow('gitView.commit.failed')
}
