import { lstat, realpath, rmdir, unlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ChangedFile } from '../../../src/contract/git'
import type { RevertRequest } from '../../../src/contract/git-changes'
import { refuseIfChanged } from '../../http/asked-state'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { runChange } from '../run/change-checkout'
import { refuseOverwriting } from '../run/overwriting'
import { findWithheld, hasWithheldParts } from '../worktrees/withheld-parts'
import { stateOfChanges } from './changes-state'
import { findChanges, joinPaths, refuseUnreadableNames, unstageFiles } from './stage'
import { findUnfinishedWork, isAnnounced } from './status'

/** Takes changes back. What git has no copy of is lost: callers have asked. */
export async function revertFiles(checkout: Checkout, { paths, scope, state }: RevertRequest, signal?: AbortSignal): Promise<void> {
  const files = await findChanges(checkout, paths)
  refuseLosses(checkout, files)
  refuseUnreadableNames(checkout, files)
  const formerPaths = files.flatMap(({ index, working_dir: working, from }) => {
    const isRenamed = working === 'R' || (scope === 'all' && index === 'R')
    return isRenamed && from ? { path: from } : []
  })
  const isNew = (file: ChangedFile) => {
    return file.index === '?' || isAnnounced(file) || (scope === 'all' && ['A', 'R', 'C'].includes(file.index))
  }
  // A file may be back after its deletion was staged. That stays staged.
  const isReverted = ({ working_dir: working }: ChangedFile) => scope !== 'working' || working !== ' '
  const known = [...files.filter((file) => isReverted(file) && !isNew(file)), ...formerPaths]
  // Refused is refused: what was staged stays staged.
  if (scope !== 'staged') await refuseFolders(checkout.root, known)
  const deleted = files.flatMap(({ index, path }) => (index === 'D' ? path : []))
  if (scope === 'all' && deleted.length > 0) await refuseOverwriting(checkout.root, { tree: 'HEAD', changes: deleted })
  await refuseIfChanged(state, () => stateOfChanges(checkout.root, files))
  if (scope !== 'working') {
    await unstageFiles(
      checkout,
      files.filter(({ index }) => index !== '?').map(({ path }) => path),
      signal,
    )
  }
  if (scope === 'staged') return
  const withheld = (await hasWithheldParts(checkout.root))
    ? await findWithheld(
        checkout.root,
        known.map(({ path }) => path),
      )
    : []
  const input = joinPaths(known.filter(({ path }) => !withheld.includes(path)))
  // For git they are not missing then.
  if (withheld.length > 0) await runChange(checkout.root, ['sparse-checkout', 'reapply'], { signal })
  if (input) await runChange(checkout.root, ['checkout-index', '--force', '--index', '-z', '--stdin'], { input, signal })
  const isRestored = new Set(known.map(({ path }) => path))
  for (const { path } of files.filter(isNew)) if (!isRestored.has(path)) await removeFile(checkout.root, path)
  // Git was told that these would come, and would miss them now.
  const announced = joinPaths(files.filter(isAnnounced))
  if (announced) await runChange(checkout.root, ['update-index', '--remove', '-z', '--stdin'], { input: announced, signal })
}

function refuseLosses({ ownData }: Checkout, files: readonly ChangedFile[]): void {
  const nested = files.find((file) => file.nested)
  if (nested)
    throw new HttpFailure(409, `"${nested.path}" is a repository of its own. Take its changes back there.`, {
      code: 'nested-repository',
      path: nested.path,
    })
  const code = { code: 'operation-in-progress' }
  if (files.some(({ index }) => index === 'U')) {
    throw new HttpFailure(409, 'Files with conflicts cannot be reverted. Resolve them, or abort the merge.', code)
  }
  // The branch would count as merged, without what was merged into it.
  if (files.length > 1 && findUnfinishedWork(ownData)) {
    throw new HttpFailure(409, 'Finish or abort what is in progress here first.', code)
  }
}

/** In place of a file that became a folder, git would remove the folder with all that is in it. */
async function refuseFolders(root: string, files: readonly { path: string }[]): Promise<void> {
  for (const { path } of files) {
    if ((await lstat(join(root, path)).catch(() => null))?.isDirectory()) {
      throw new HttpFailure(409, `"${path}" is a folder now. Move it away first.`, { code: 'folder-in-the-way', path })
    }
  }
}

async function removeFile(root: string, path: string): Promise<void> {
  const place = join(root, path)
  // A folder may have become a link since, to files that are none of this repository's.
  if ((await realpath(dirname(place)).catch(() => null)) !== dirname(place)) return
  const stats = await lstat(place).catch(() => null)
  if (!stats || stats.isDirectory()) return
  await unlink(place)
  // Folders that are empty now go too, as git does it.
  for (let folder = dirname(place); folder !== root; folder = dirname(folder)) {
    if (
      !(await rmdir(folder).then(
        () => true,
        () => false,
      ))
    )
      return
  }
}
