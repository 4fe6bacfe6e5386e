import { useEffect } from 'react'
import { useGitStore } from '../../git/state/git-store'
import { useDirectoryBranch } from '../../git/state/use-branches'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readText, removeText, writeText } from '../../runtime/browser-storage'

/**
 * The branch of a project's folder, and "HEAD" where none is checked out, as in a submodule. Until git has answered it is the one of last
 * time, so that its control is there at once.
 */
export function useRootBranch(root: string | null): string | null {
  const isDetached = useGitStore(({ directories }) => directories.get(root ?? '')?.branch === 'HEAD')
  const branch = useDirectoryBranch(root) ?? (isDetached ? 'HEAD' : null)
  const isRead = useGitStore(({ directories }) => directories.get(root ?? '')?.isGitRepo !== undefined)
  const key = `morvalen.rootBranch.${JSON.stringify([getRuntimeKey(), root])}`
  useEffect(() => {
    if (branch) writeText(key, branch)
    else if (isRead) removeText(key)
  }, [key, branch, isRead])
  return isRead ? branch : readText(key)
}
