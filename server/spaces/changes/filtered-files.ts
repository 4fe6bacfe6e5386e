import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Checkout } from '../../git/checkout'
import { withoutFilters } from '../../git/run/file-programs'
import { askGit, runGit, tryAskGit } from '../../git/run/run-git'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'
import type { SpaceRepository } from './space-repository'
import { withoutPrograms, withoutRemotes } from './without-remotes'

// Git can send files through a program when it stores them, and keep only a reference to their content, as with large files (LFS). In a
// space there is no such program: it gets the references, and whole files take their place when an agent changes them.

/** Those of these files that such a program changes. `isRefused`: the repository itself names it, so it is not started unasked. */
async function findFiltered(project: Checkout, paths: readonly string[]): Promise<{ path: string; isRefused: boolean }[]> {
  const named = await tryAskGit(project.root, ['config', '-z', '--name-only', '--get-regexp', '^filter\\..*\\.(clean|process)$'])
  if (paths.length === 0 || !named.isFine) return []
  const settings = await withoutFilters(project)
  const isRefused = new Map<string, boolean>()
  for (const key of named.output.split('\0').filter(Boolean)) {
    const name = key.slice('filter.'.length, key.lastIndexOf('.'))
    isRefused.set(name, (isRefused.get(name) ?? true) && settings[key] === '')
  }
  const input = paths.map((path) => `${path}\0`).join('')
  const output = await askGit(project.root, ['check-attr', '-z', '--stdin', 'filter'], { input })
  return [...output.matchAll(/([^\0]+)\0filter\0([^\0]*)\0/g)].flatMap(([, path = '', name = '']) => {
    return isRefused.has(name) ? [{ path, isRefused: isRefused.get(name)! }] : []
  })
}

export async function findRefused(project: Checkout, paths: readonly string[]): Promise<string[]> {
  return (await findFiltered(project, paths)).filter(({ isRefused }) => isRefused).map(({ path }) => path)
}

/** This tree as the project would store it: what differs from `start` goes through the user's own programs. */
export async function storeAsProject(
  project: Checkout,
  repository: SpaceRepository,
  { start, tree }: { start: string; tree: string },
): Promise<string> {
  const changed = (await repository.compare(start, tree)).filter(({ to }) => to.mode.startsWith('100')).map(({ path }) => path)
  const paths = (await findFiltered(project, changed)).filter(({ isRefused }) => !isRefused).map(({ path }) => path)
  if (paths.length === 0) return tree
  const folder = await makeTemporaryFolder()
  try {
    const files = join(folder, 'files')
    await mkdir(files)
    const variables = {
      ...withoutRemotes,
      GIT_DIR: project.ownData,
      GIT_WORK_TREE: files,
      GIT_INDEX_FILE: join(folder, 'index'),
      GIT_OBJECT_DIRECTORY: join(repository.folder, 'objects'),
      GIT_ALTERNATE_OBJECT_DIRECTORIES: join(project.sharedData, 'objects'),
      // Whoever has written a reference there means it, and its content needn't be here.
      GIT_LFS_SKIP_SMUDGE: '1',
    }
    const options = { variables, settings: await withoutFilters(project), input: paths.map((path) => `${path}\0`).join('') }
    await runGit(files, [...withoutPrograms, 'read-tree', tree], options)
    await runGit(files, [...withoutPrograms, 'checkout-index', '-z', '--stdin'], options)
    await runGit(files, [...withoutPrograms, 'update-index', '-z', '--stdin'], options)
    return (await runGit(files, [...withoutPrograms, 'write-tree'], options)).trim()
  } finally {
    await removeTemporaryFolder(folder)
  }
}
