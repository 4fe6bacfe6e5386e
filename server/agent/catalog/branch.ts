/*
 * Asks git which branch is checked out in a folder and which one is its default, and leaves out of
 * the answer what git cannot name.
 */
import type { VcsBranch } from '@opencode/client'
import { git } from '../tools/files/git'

export async function readBranch(directory: string): Promise<VcsBranch> {
  // A detached HEAD or a folder without a repository gives a non-zero code, and then `current` is
  // left out.
  const current = await git(directory, ['symbolic-ref', '--quiet', '--short', 'HEAD'])
  const standard = await defaultBranch(directory)
  return {
    ...(current.code === 0 ? { current: current.stdout.trim() } : {}),
    ...(standard ? { default: standard } : {}),
  }
}

async function defaultBranch(directory: string): Promise<string | null> {
  // Names the remote's own choice, such as "origin/main", which becomes "main"; the local names
  // below count only when this fails.
  const remote = await git(directory, ['symbolic-ref', '--quiet', '--short', 'refs/remotes/origin/HEAD'])
  if (remote.code === 0) return remote.stdout.trim().replace(/^origin\//, '')
  for (const name of ['main', 'master']) {
    if ((await git(directory, ['show-ref', '--verify', '--quiet', `refs/heads/${name}`])).code === 0) return name
  }
  return null
}
