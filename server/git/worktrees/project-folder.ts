import { existsSync, realpathSync, statSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { tryAskGit } from '../run/run-git'

// A project can be a folder in its repository. In each worktree it has the same place, or the nearest above where the branch lacks it.

/** `pathInRoot`: from the top of the project's own checkout. */
export function findProjectFolder(worktree: string, pathInRoot: string): string {
  for (let place = pathInRoot; place && place !== '.'; place = dirname(place)) {
    const folder = join(worktree, place)
    // A branch may have a file there, or a link that leads anywhere.
    const isOwn = existsSync(folder) && realpathSync(folder) === join(realpathSync(worktree), place)
    if (isOwn && statSync(folder).isDirectory()) return folder
  }
  return worktree
}

/** For a worktree that has no files yet: somebody may want to be in that folder before they arrive. `root`: the project's own checkout. */
export async function makeProjectFolder(worktree: string, root: string, project: string): Promise<string> {
  const pathInRoot = relative(root, project)
  for (let place = pathInRoot; place && place !== '.'; place = dirname(place)) {
    // A project that was never committed lies nowhere else in this branch: it begins with an empty folder.
    const isHere =
      (await isCommitted(worktree, place)) || (place === pathInRoot && !(await isCommitted(root, place)) && (await isFree(worktree, place)))
    if (!isHere) continue
    await mkdir(join(worktree, place), { recursive: true })
    return join(worktree, place)
  }
  return worktree
}

const isCommitted = async (checkout: string, folder: string) => (await readKind(checkout, folder)) === 'tree'

/** A file or link of the branch would take the place of the folder, and a link may lead anywhere. */
async function isFree(checkout: string, folder: string): Promise<boolean> {
  for (let place = folder; place && place !== '.'; place = dirname(place)) {
    if (!['', 'tree'].includes(await readKind(checkout, place))) return false
  }
  return true
}

/** Empty where the last commit has nothing. */
async function readKind(checkout: string, path: string): Promise<string> {
  const { isFine, output } = await tryAskGit(checkout, ['cat-file', '-t', `HEAD:${path.replaceAll('\\', '/')}`])
  return isFine ? output.trim() : ''
}
