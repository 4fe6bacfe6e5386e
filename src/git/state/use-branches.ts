import { useEffect, useMemo } from 'react'
import { normalizePath } from '../../lib/paths'
import { onReturnToWindow } from '../../ui/after-paint'
import { useGitStore, type GitDirectoryState } from './git-store'
import { currentBranchOf, refreshGitState } from './read-branch'

/** The branch of a folder. It is read again when the user comes back to the window: they may have changed it elsewhere. */
export function useDirectoryBranch(path: string | null | undefined): string | null {
  const directory = normalizePath(path)
  useEffect(() => {
    const read = () => void refreshGitState(directory)
    read()
    return onReturnToWindow(read)
  }, [directory])
  return useGitStore((state) => currentBranchOf(state.directories.get(directory)))
}

/** The branches as one text, which compares by value. It is made once for each state of the store. */
const branchTexts = new WeakMap<object, string>()

function selectBranchesText({ directories }: { directories: ReadonlyMap<string, GitDirectoryState> }): string {
  if (!branchTexts.has(directories)) {
    const branches = [...directories].map(([path, known]) => [path, currentBranchOf(known)]).filter(([, branch]) => branch)
    branchTexts.set(directories, JSON.stringify(branches))
  }
  return branchTexts.get(directories)!
}

/** Changes only when a branch does, not with every changed file. */
export function useCurrentBranchByDirectory(): ReadonlyMap<string, string> {
  const text = useGitStore(selectBranchesText)
  return useMemo(() => new Map(JSON.parse(text) as [string, string][]), [text])
}
