import type { Checkout } from '../../git/checkout'
import { withoutHooks } from '../../git/run/change-checkout'
import { tryAskGit, tryGit } from '../../git/run/run-git'
import { SpaceError } from '../space-error'

/**
 * A repository may leave objects with a remote, and name a program as that remote's address. Git would start it by itself as soon as it
 * misses one, and nobody has asked for anything to be fetched.
 */
export const withoutRemotes = { GIT_ALLOW_PROTOCOL: '', GIT_NO_LAZY_FETCH: '1' }

/** Before commands in a project: its hooks may have come with it, and nobody has asked for anything that they are for. */
export const withoutPrograms = [...withoutHooks, '-c', 'core.alternateRefsCommand=', '-c', 'gc.auto=0'] as const

/** For commands that bring objects from one folder to another. */
export async function onlyFolders({ root }: Checkout): Promise<Record<string, string>> {
  const remotes = await tryAskGit(root, ['config', '--get-regexp', '^(remote\\..*\\.promisor|extensions\\.partialclone)$'])
  // Older ones don't know the second variable, and a remote that is a folder may name a program, too.
  if (remotes.isFine && !(await tryGit(root, ['--no-lazy-fetch', 'version'])).isFine) {
    throw new SpaceError(
      'copy_failed',
      'This project leaves a part of its history with a remote, which is only safe here with git 2.45 or later. Update git on the server’s machine.',
    )
  }
  return { ...withoutRemotes, GIT_ALLOW_PROTOCOL: 'file' }
}
