import { createHash } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { readRegularFile } from '../../storage/regular-file'

export type ProjectRoot = {
  id: string
  /** The top of the working tree that the folder lies in; the folder itself outside of a repository. */
  directory: string
  /** The repository's main working tree: the same for all its worktrees. */
  canonical: string
  vcs: 'git' | null
}

/** Finds the project of a folder by walking up to the next `.git`. */
export async function findProjectRoot(folder: string): Promise<ProjectRoot> {
  for (let directory = folder; ; directory = dirname(directory)) {
    const canonical = await mainWorktree(directory)
    if (canonical) return { id: projectId(canonical), directory, canonical, vcs: 'git' }
    if (dirname(directory) === directory) return { id: projectId(folder), directory: folder, canonical: folder, vcs: null }
  }
}

/** The main working tree when `directory` is the top of one; null when it is none. */
async function mainWorktree(directory: string): Promise<string | null> {
  const mark = join(directory, '.git')
  const kind = await stat(mark).catch(() => null)
  if (!kind) return null
  if (kind.isDirectory()) return directory
  // A worktree's `.git` is a file that names its folder in the main repository, and that one names the repository.
  try {
    const named = /^gitdir: (.+)$/m.exec(String(await readRegularFile(mark)))?.[1]
    if (!named) return directory
    const own = resolve(directory, named.trim())
    const common = resolve(own, String(await readRegularFile(join(own, 'commondir'))).trim())
    return common.endsWith('/.git') || common.endsWith('\\.git') ? await realpath(dirname(common)) : directory
  } catch {
    return directory
  }
}

function projectId(canonical: string): string {
  return createHash('sha1').update(canonical).digest('hex')
}
