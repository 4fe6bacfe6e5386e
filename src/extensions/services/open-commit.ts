/*
 * Opens the Diff view of the context panel on one commit. The hash is first looked up in the
 * project's log and the branch read from its status; then the commit is selected under folder and
 * branch, and only after that the tab is opened.
 */
import { getGitLog } from '../../git/api/branches-api'
import { getGitStatus } from '../../git/api/repository-api'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { commitSelectionKey, selectCommit } from '../../review/comparisons/commit-selection-store'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { ExtensionHostError } from '../frames/frame-messages'

/** Shows what a commit has changed. `sha`: it or its beginning. */
export async function openExtensionCommit(sha: string, directory: string | null): Promise<void> {
  if (!useContextSurfaceViews.getState().surfaces.diff)
    throw new ExtensionHostError('UNSUPPORTED', 'This Morvalen surface has no Diff view.')
  if (!directory) throw new ExtensionHostError('NO_DIRECTORY', 'No project is open.')
  const runtime = captureRuntime()
  const log = await getGitLog(directory, { maxCount: 1, to: sha }).catch(() => null)
  const hash = log?.all[0]?.hash
  // A failed or empty log leaves `hash` undefined, which also ends here. `AB12` matches a hash
  // that begins with `ab12`.
  if (!hash?.toLowerCase().startsWith(sha.toLowerCase())) throw new ExtensionHostError('NOT_FOUND', 'That commit is not in this project.')
  const { current } = await getGitStatus(directory)
  if (!runtime.isCurrent()) throw new ExtensionHostError('HOST_UNAVAILABLE', 'The connection changed.')
  const folder = normalizePath(directory)
  // The full hash is stored, not the beginning that was asked for. Without a named branch the key
  // takes null.
  selectCommit(commitSelectionKey(folder, current && current !== 'HEAD' ? current : null), hash)
  useUIStore
    .getState()
    .openContextPanelTab(folder, { mode: 'diff', diffScope: 'commit', stagedDiff: false, targetPath: null, targetDirectory: null })
}
