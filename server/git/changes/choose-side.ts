import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChooseSideRequest } from '../../../src/contract/git-changes'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { runChange } from '../run/change-checkout'
import { askGit, tryAskGit } from '../run/run-git'
import { findChanges, joinPaths } from './stage'

/** Resolves a conflict with the whole file as one side has it. The only way for files that hold no text, and for deleted ones. */
export async function chooseSide(checkout: Checkout, { path, side, overwrite }: ChooseSideRequest, signal?: AbortSignal): Promise<void> {
  const { root } = checkout
  const [file] = await findChanges(checkout, [path])
  if (file?.index !== 'U') throw new HttpFailure(409, `"${path}" is not in conflict any more.`, { code: 'changed' })
  if (file.nested) throw new HttpFailure(409, `"${path}" is a repository of its own. Check out the right commit there, then mark it as resolved.`)
  if (!overwrite && (await isEdited(root, path))) {
    throw new HttpFailure(409, `"${path}" was changed since the conflict came up.`, { code: 'uncommitted-changes' })
  }
  // Git keeps both as stages of the index: 2 is what was checked out, 3 what comes to it.
  const stages = await askGit(root, ['ls-files', '--unmerged', '-z', '--', path])
  const isThere = stages.includes(` ${side === 'current' ? 2 : 3}\t`)
  const how = isThere ? ['checkout', side === 'current' ? '--ours' : '--theirs'] : ['rm', '--quiet', '--force']
  await runChange(root, [...how, '--', path], { signal })
  if (isThere) await runChange(root, ['update-index', '--add', '--replace', '-z', '--stdin'], { input: joinPaths([file]), signal })
}

/** Git notes how it has left the files of a merge. Where it didn't, nobody can tell. */
async function isEdited(root: string, path: string): Promise<boolean> {
  const isOnDisk = await lstat(join(root, path)).then(() => true, () => false)
  return isOnDisk && !(await tryAskGit(root, ['diff', '--quiet', 'AUTO_MERGE', '--', path])).isFine
}
