import { useEffect, useState } from 'react'
import { captureRuntime } from '../../runtime/runtime-guard'
import { fetchBranchCreatedFromBase } from '../history/comparison-api'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { useBaseBranch } from './use-base-branch'

type BranchBeginning = {
  /** In the form of `GitBranches`. Empty: nothing fits, or not everything was asked. */
  name: string
  isResolved: boolean
}

/** Which branch of the repository another one was made from, else the one that all others meet in. `directory`: a normalised path. */
export function useBranchBeginning(directory: string, branch: string | null, isWanted = true): BranchBeginning {
  const branches = useGitStore((state) => state.directories.get(directory)?.branches)
  const failure = useGitStore((state) => state.directories.get(directory)?.branchesError)
  const usual = useBaseBranch(directory)
  const [origin, setOrigin] = useState<{ branch: string; base: string | null } | null>(null)
  useEffect(() => {
    if (!isWanted || !branch) return
    let isOver = false
    const runtime = captureRuntime()
    // A list that was read before may lack the very branch that this one began from.
    void Promise.all([fetchBranchCreatedFromBase(directory, branch).catch(() => null), fetchBranches(directory)]).then(([base]) => {
      if (!isOver && runtime.isCurrent()) setOrigin({ branch, base })
    })
    return () => {
      isOver = true
    }
  }, [directory, branch, isWanted])
  const isResolved = (branches !== undefined || failure !== undefined) && origin?.branch === branch
  const began = origin?.branch === branch ? origin?.base?.replace(/^refs\/(heads\/)?/, '') : undefined
  // A colleague's branch begins as its copy on the remote, which has all the same commits.
  const isOwn = (name: string) => name.replace(/^remotes\/[^/]+\//, '') === branch
  const known = [began, began && `remotes/${began}`].find((name) => name && !isOwn(name) && branches?.all.includes(name))
  return { name: known ?? (isResolved ? usual.ref : ''), isResolved }
}
