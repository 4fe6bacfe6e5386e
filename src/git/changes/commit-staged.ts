import type { ChangedFile } from '../../contract/git'
import { gitFailureCodes, type GitFailureCode } from '../../contract/git-changes'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { getGitLog } from '../api/branches-api'
import { createGitCommit } from '../api/changes-api'
import { isGitViewShown } from '../network/run-transfer'
import { useGitStore } from '../state/git-store'
import { nameElsewhere } from '../state/name-elsewhere'
import { tellRestoreFailure } from '../stashes/tell-restore-failure'
import { filesToCommit } from './changes-rows'
import { changeCommitWork, commitKey, endSentMessage, getCommitWork, keepMessageFromMerge, type MessageAfter } from './commit-store'
import { settleIndexMoves } from './index-queue'

/** Commits what the user sees staged, or else all. What they type meanwhile is for the next commit. Answers the commit, or null. */
export async function commitStaged(directory: string): Promise<string | null> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  const status = useGitStore.getState().directories.get(normalizePath(directory))?.status
  // Whoever has just come may be quicker than the field.
  if (status?.attentionReason === 'merge') keepMessageFromMerge(key, true)
  const { message, running, amended } = getCommitWork(key)
  if (running || !status) return null
  const { files, areStaged } = filesToCommit(status, amended !== null)
  changeCommitWork(key, { running: 'commit', sent: { message, after: status.commit }, failure: null, success: null })
  try {
    await settleIndexMoves(directory)
    runtime.assertCurrent()
    const { branch, commit, restoreFailure } = await createGitCommit(directory, {
      message: message.trim(),
      files: files.map(({ path }) => path),
      stage: !areStaged,
      amend: amended?.commit,
      current: status.current,
    })
    endSentMessage(key)
    const success = branch === 'HEAD' ? translateNow('gitView.commit.doneDetached') : translateNow('gitView.commit.done', { branch })
    changeCommitWork(key, { running: null, success })
    if (!isGitViewShown(directory)) toast.success(nameElsewhere(directory, success))
    tellRestoreFailure({ restoreFailure })
    return commit
  } catch (error) {
    // Perhaps in a hook that runs after it.
    const isStopped = error instanceof ServerCallError && error.code === 'stopped'
    changeCommitWork(key, {
      running: null,
      failure: { ...describeCommitFailure(error), files: files.map(({ path }) => path) },
      ...(!mayBeMade(error) && !isStopped && { sent: null }),
    })
    const made = await endMessageOfCommit(directory)
    if (made) {
      changeCommitWork(key, { success: translateNow('gitView.commit.done', { branch: status.current }) })
      // Nothing is to follow it.
      return isStopped ? null : made
    }
    if (isStopped && !getCommitWork(key).running) changeCommitWork(key, { sent: null })
    // A hook may take long enough for its user to go elsewhere.
    if (error instanceof ServerCallError && !isGitViewShown(directory)) {
      toast.failure(nameElsewhere(directory, translateNow('gitView.commit.notDone', { branch: status.current })), error)
    }
    return null
  }
}

/** A page that was reloaded while a hook ran, or another window, learns from the history that the commit was made. Answers it then. */
export async function endMessageOfCommit(directory: string): Promise<string | null> {
  const runtime = captureRuntime()
  const key = commitKey(directory)
  const { sent, running } = getCommitWork(key)
  if (!sent || running) return null
  const made = await findMadeCommit(directory, sent)
  if (!made || !runtime.isCurrent() || getCommitWork(key).running) return null
  endSentMessage(key)
  return made
}

/** Where only the answer was lost the commit may still be made. Browsers then ask again by themselves, and hear of a change. */
export function mayBeMade(error: unknown): boolean {
  return !(error instanceof ServerCallError) || error.code === 'changed'
}

/** What the history has of it. */
export async function findMadeCommit(directory: string, { message: text, after }: MessageAfter): Promise<string | null> {
  const { all } = await getGitLog(directory, { from: after ?? undefined, maxCount: mostLaterCommits }).catch(() => ({ all: [] }))
  const [subject = '', ...rest] = text
    .trim()
    .split(/\n\s*\n/)
    .map(inOneLine)
  // Hooks put numbers of issues before it and lines below.
  const made = all.find(({ message, body }) => inOneLine(message).endsWith(subject) && inOneLine(body).startsWith(rest.join(' ')))
  return made?.hash ?? null
}

/** None of the files is left that a commit was refused for: somebody else has committed them, or taken them back. */
export function forgetSettledFailure(directory: string, changed: readonly ChangedFile[]): void {
  const key = commitKey(directory)
  const { failure } = getCommitWork(key)
  // That they are gone may be the failure itself, and an amendment may have none.
  if (!failure || failure.code === 'changed' || failure.files.length === 0) return
  if (!changed.some(({ path }) => failure.files.includes(path))) changeCommitWork(key, { failure: null })
}

const mostLaterCommits = 50

function inOneLine(text: string): string {
  return text.trim().replace(/\s+/g, ' ')
}

/** For `CommitFailure`. */
export function describeCommitFailure(error: unknown): { text: string; code?: GitFailureCode } {
  const code = error instanceof ServerCallError ? gitFailureCodes.find((known) => known === error.code) : undefined
  return { text: describeFailure(error) ?? translateNow('gitView.commit.failed'), code }
}
