import { lstat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChooseSideRequest } from '../../../src/contract/git-changes'
import { refuseIfChanged } from '../../http/asked-state'
import { HttpFailure } from '../../http/failure'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'
import type { Checkout } from '../checkout'
import { runChange, withoutHooks } from '../run/change-checkout'
import { askGit, tryAskGit } from '../run/run-git'
import { stateOfChanges } from './changes-state'
import { readStored } from './file-versions'
import { findChanges, joinPaths } from './stage'

/**
 * Resolves a conflict for one side. Of a text that has its say only where both have changed the same lines; files that hold none, and
 * deleted ones, are taken as that side has them.
 */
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
  // Git keeps them as stages of the index: 1 is what both have begun with, 2 what was checked out, 3 what comes to it.
  const stages = await askGit(root, ['ls-files', '--unmerged', '-z', '--', path])
  const [stage, otherStage] = side === 'current' ? [2, 3] : [3, 2]
  const [base, chosen, other] = [findVersion(stages, 1), findVersion(stages, stage), findVersion(stages, otherStage)]
  if (file.nested) {
    // The folder of a submodule in conflict is empty, so git would find no commit there.
    const change = chosen ? ['--add', '--cacheinfo', `${chosen.mode},${chosen.hash},${path}`] : ['--force-remove', '--', path]
    await runChange(root, ['update-index', ...change], { signal })
    return
  }
  if (!chosen) return void (await runChange(root, ['rm', '--quiet', '--force', '--', path], { signal }))
  const merged = base && other && (await mergeLines(checkout, path, { base, chosen, other }, signal))
  const { mode, hash } = merged || chosen
  // In the place of that side, so that git writes the file as it writes all others.
  if (merged) await runChange(root, ['update-index', '-z', '--index-info'], { input: `${mode} ${hash} ${stage}\t${path}\0`, signal })
  await runChange(root, [...withoutHooks, 'checkout', side === 'current' ? '--ours' : '--theirs', '--', path], { signal })
  // Where the disk can't say whether a file may be run, git goes by the index.
  const entry = ['--add', '--replace', '--cacheinfo', `${mode},${hash},${path}`]
  await runChange(root, ['update-index', ...entry, '-z', '--stdin'], { input: joinPaths([file]), signal })
}

type Version = { mode: string; hash: string }

function findVersion(stages: string, stage: number): Version | null {
  const [, mode, hash] = new RegExp(`(?:^|\0)(\\d+) ([0-9a-f]+) ${stage}\t`).exec(stages) ?? []
  return mode && hash ? { mode, hash } : null
}

/** What git merges by itself, and the lines of the chosen side where both have changed the same. Null: only whole files can be chosen here. */
async function mergeLines(
  checkout: Checkout,
  path: string,
  { base, chosen, other }: Record<'base' | 'chosen' | 'other', Version>,
  signal?: AbortSignal,
): Promise<Version | null> {
  const { root } = checkout
  const versions = [chosen, base, other]
  if (!versions.every(({ mode }) => mode.startsWith('100'))) return null
  const [, , driver = ''] = (await askGit(root, ['check-attr', '-z', 'merge', '--', path])).split('\0')
  if (/^(unset|binary)$/.test(driver)) return null
  const contents = await Promise.all(versions.map(({ hash }) => readStored(checkout, hash)))
  if (contents.some((content) => !content || content.includes(0))) return null
  const folder = await makeTemporaryFolder()
  try {
    const files = ['chosen', 'base', 'other'].map((name) => join(folder, name))
    await Promise.all(files.map((file, index) => writeFile(file, contents[index]!)))
    await runChange(root, ['merge-file', '--quiet', '--ours', ...files], { signal })
    const hash = (await runChange(root, ['hash-object', '-w', '--no-filters', '--', files[0]!], { signal })).trim()
    return { mode: chosen.mode === base.mode ? other.mode : chosen.mode, hash }
  } finally {
    await removeTemporaryFolder(folder)
  }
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
