import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChooseSideRequest } from '../../../src/contract/git-changes'
import { refuseIfChanged } from '../../http/asked-state'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { runChange, withoutHooks } from '../run/change-checkout'
import { askGit, tryAskGit } from '../run/run-git'
import { stateOfChanges } from './changes-state'
import { findChanges, joinPaths } from './stage'

/** Resolves a conflict with the whole file as one side has it. The only way for files that hold no text, and for deleted ones. */
export async function chooseSide(
  checkout: Checkout,
  { path, side, overwrite, state }: ChooseSideRequest,
  signal?: AbortSignal,
): Promise<void> {
  const { root } = checkout
  const [file] = await findChanges(checkout, [path])
  if (file?.index !== 'U') throw new HttpFailure(409, `"${path}" is not in conflict any more.`, { code: 'changed' })
  if (file.nested && !file.isEmpty) {
    throw new HttpFailure(409, `"${path}" is a repository of its own. Check out the right commit there, then mark it as resolved.`, {
      code: 'nested-repository',
      path,
    })
  }
  if (!overwrite && !file.nested && (await isEdited(root, path))) {
    throw new HttpFailure(409, `"${path}" was changed since the conflict came up.`, { code: 'uncommitted-changes' })
  }
  await refuseIfChanged(state, () => stateOfChanges(root, [file]))
  // Git keeps both as stages of the index: 2 is what was checked out, 3 what comes to it.
  const stages = await askGit(root, ['ls-files', '--unmerged', '-z', '--', path])
  const stage = side === 'current' ? 2 : 3
  if (file.nested) {
    // The folder of a submodule in conflict is empty, so git would find no commit there.
    const [, mode, hash] = new RegExp(`(\\d+) ([0-9a-f]+) ${stage}\t`).exec(stages) ?? []
    const change = hash ? ['--add', '--cacheinfo', `${mode},${hash},${path}`] : ['--force-remove', '--', path]
    await runChange(root, ['update-index', ...change], { signal })
    return
  }
  const isThere = stages.includes(` ${stage}\t`)
  const how = isThere ? [...withoutHooks, 'checkout', side === 'current' ? '--ours' : '--theirs'] : ['rm', '--quiet', '--force']
  await runChange(root, [...how, '--', path], { signal })
  if (isThere) await runChange(root, ['update-index', '--add', '--replace', '-z', '--stdin'], { input: joinPaths([file]), signal })
}

/** Git notes how it has left the files of a merge. Where it didn't, nobody can tell. */
async function isEdited(root: string, path: string): Promise<boolean> {
  const isOnDisk = await lstat(join(root, path)).then(
    () => true,
    () => false,
  )
  if (!isOnDisk || (await tryAskGit(root, ['diff', '--quiet', 'AUTO_MERGE', '--', path])).isFine) return false
  // Git LFS takes the lines in conflict for a new large file.
  const [left, current] = await Promise.all([
    tryAskGit(root, ['rev-parse', '--verify', '--quiet', `AUTO_MERGE:${path}`]),
    tryAskGit(root, ['hash-object', '--no-filters', '--', path]),
  ])
  return !left.isFine || left.output !== current.output
}
