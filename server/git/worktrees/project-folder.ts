import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { tryAskGit } from '../run/run-git'

// A project can be a folder in its repository. In each worktree it has the same place, or the nearest above where the branch lacks it.

/** `pathInRoot`: from the top of the project's own checkout. */
export function findProjectFolder(worktree: string, pathInRoot: string): string {
  for (let place = pathInRoot; place && place !== '.'; place = dirname(place)) {
    const folder = join(worktree, place)
    if (existsSync(folder)) return folder
  }
  return worktree
}

/** For a worktree that has no files yet: somebody may want to be in that folder before they arrive. */
export async function makeProjectFolder(worktree: string, pathInRoot: string): Promise<string> {
  for (let place = pathInRoot; place && place !== '.'; place = dirname(place)) {
    const { isFine, output } = await tryAskGit(worktree, ['cat-file', '-t', `HEAD:${place.replaceAll('\\', '/')}`])
    if (!isFine || output.trim() !== 'tree') continue
    await mkdir(join(worktree, place), { recursive: true })
    return join(worktree, place)
  }
  return worktree
}
