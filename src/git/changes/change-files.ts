import { parseUnifiedDiffHunks } from '../../kit/diffs/diff-hunks'
import { firstChangedLine } from '../../kit/diffs/patch-text'
import type { ChangedFile } from '../../contract/git'
import type { RevertScope } from '../../contract/git-changes'
import { byCount } from '../../i18n/plural-forms'
import { translateNow } from '../../i18n/translate-now'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { askForFocus, settleFocus } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { getChangesState, getGitDiff, revertGitChanges } from '../api/changes-api'
import { askBesideSessions } from '../ask-beside-sessions'
import { nameFile, readRepositoryPlace } from '../state/repository-place'
import { showMovedFiles, untilRefreshed } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { revertedInBulk } from './changes-rows'
import { moveIndexPaths, settleIndexMoves } from './index-queue'

/** Where a changed file lies, as the project has it. */
export async function findChangedFile(directory: string, path: string): Promise<string> {
  return nameFile(await readRepositoryPlace(directory), path).place
}

/** Opens a file in the panel of a chat's folder, at its first conflict or else its first change. */
export async function editChangedFile(directory: string, panelDirectory: string, change: Parameters<typeof getGitDiff>[1]): Promise<void> {
  const runtime = captureRuntime()
  // What is typed while they are read is for the file, too.
  askForFocus('open-file')
  const [place, diff] = await Promise.all([
    findChangedFile(directory, change.path),
    getGitDiff(directory, change).then(
      (answer) => answer.diff,
      () => '',
    ),
  ])
  const lines = parseUnifiedDiffHunks(diff).flatMap((hunk) => hunk.lines)
  const conflict = lines.find(({ type, content }) => type === 'added' && content.startsWith('<<<<<<< '))
  if (!runtime.isCurrent()) return settleFocus('open-file')
  // Whoever has gone to another text meanwhile writes there.
  useUIStore.getState().openContextFileAtLine(panelDirectory, place, conflict?.lineNumber ?? firstChangedLine(diff) ?? 1)
}

/**
 * Marks a conflict as resolved, by staging the file. Lines that git put in to mark it are easily forgotten. `askForSide` is called in
 * its place where there are no such lines, or they can't be looked for: the file holds no text, one side has none, or it is too long.
 */
export async function markResolved(
  directory: string,
  { path, missingIn, isEmpty }: Pick<ChangedFile, 'path' | 'missingIn' | 'isEmpty'>,
  askForSide: () => void | Promise<void>,
): Promise<void> {
  const runtime = captureRuntime()
  const answer = await getGitDiff(directory, { path }).catch(() => null)
  const isMarked = answer !== null && /^\+(<{7}|>{7}) /m.test(answer.diff)
  // Of a large file, git compares only the lines that name it.
  const hasNoText = /^(Binary files .+ differ|.version https:\/\/git-lfs\..+)$/m.test(answer?.diff ?? '')
  const isUnclear = !answer || (answer.isCut && !isMarked) || hasNoText
  if (missingIn || isEmpty || isUnclear) return askForSide()
  const isMeant =
    !isMarked ||
    (await confirmQuestion.ask({
      title: translateNow('gitView.changes.solvedTitle'),
      message: translateNow('gitView.changes.solvedMessage', { path }),
      action: translateNow('gitView.changes.solvedConfirm'),
    }))
  if (isMeant && runtime.isCurrent()) moveIndexPaths(directory, [path], 'stage')
}

/** For a file that somebody has put together by hand, and in which no marks can be looked for. */
export async function resolveAsItIs(directory: string, path: string): Promise<void> {
  const runtime = captureRuntime()
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.side.asItIsTitle'),
    message: translateNow('gitView.side.asItIsMessage', { path }),
    action: translateNow('gitView.changes.solvedConfirm'),
  })
  if (isMeant && runtime.isCurrent()) moveIndexPaths(directory, [path], 'stage')
}

/** Takes back what isn't staged, once the user knows what is lost. `folder` names where they are, when it is a folder's. */
export async function revertFiles(directory: string, files: readonly ChangedFile[], folder?: string): Promise<void> {
  const chosen = new Set(revertedInBulk(files))
  if (chosen.size === 0) return
  const paths = [...chosen]
  const describe = async (hasChanged: boolean) => {
    const known = hasChanged ? await readChangedFiles(directory) : files
    const reverted = known.filter(({ path, working_dir: working }) => chosen.has(path) && working !== ' ')
    if (reverted.length === 0) return null
    const title = folder
      ? translateNow('gitView.changes.revertDirectoryDialogTitle', { path: folder })
      : translateNow(byCount(reverted.length, 'gitView.changes.revertFileDialogTitle', 'gitView.changes.revertAllDialogTitle'))
    return { title, message: describeLoss(reverted), action: translateNow('gitView.changes.revertFileConfirm'), destructive: true }
  }
  const readState = async () => {
    // What was staged a moment ago counts as it will be.
    await settleIndexMoves(directory)
    return getChangesState(directory, paths)
  }
  const act = (state: string) => {
    const end = showMovedFiles(directory, paths, 'revert')
    return revertGitChanges(directory, { paths, scope: 'working', state }).finally(end)
  }
  try {
    const isGone = await askBeforeLoss({ describe, readState, act, ask: (question) => askBesideSessions(directory, question) })
    if (isGone) await tellUnsettled(directory, chosen)
  } catch (error) {
    toast.failure(translateNow('gitView.changes.revertFailed'), error)
  }
}

/** Git goes on listing files that were committed with other line ends than it is told to keep. Nothing discards that. */
async function tellUnsettled(directory: string, paths: ReadonlySet<string>): Promise<void> {
  const left = (await readChangedFiles(directory)).filter(({ path, working_dir: working }) => working === 'M' && paths.has(path))
  if (left.length === 0) return
  toast.warning(translateNow('gitView.changes.unsettled', { count: left.length, path: left[0]!.path }), {
    description: translateNow('gitView.changes.unsettledReason'),
  })
}

/** As the last change has left them. */
export async function readChangedFiles(directory: string): Promise<readonly ChangedFile[]> {
  await untilRefreshed(directory)
  return useGitStore.getState().directories.get(normalizePath(directory))?.status?.files ?? []
}

/** What reverting these files costs. Of new ones git has no copy. */
export function describeLoss(files: readonly ChangedFile[], scope: RevertScope = 'working'): string {
  const count = files.length
  // The letter "A" there: git was only told that the file will come.
  const newCount = files.filter(
    ({ index, working_dir }) => index === '?' || working_dir === 'A' || (scope === 'all' && index === 'A'),
  ).length
  if (count === 1) {
    return translateNow(newCount ? 'gitView.changes.deleteFileDescription' : 'gitView.changes.revertFileDescription', {
      path: files[0]!.path,
    })
  }
  if (newCount === count) return translateNow('gitView.changes.deleteManyDescription', { count })
  const changed = translateNow('gitView.changes.revertManyDescription', { count })
  return newCount ? `${changed} ${translateNow('gitView.changes.revertManyNew', { count: newCount })}` : changed
}
