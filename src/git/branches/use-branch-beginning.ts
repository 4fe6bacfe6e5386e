import { useEffect, useState } from 'react'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { fetchBranchCreatedFromBase } from '../history/comparison-api'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { useBaseBranch } from './use-base-branch'

type BranchBeginning = {
  /** In the form of `GitBranches`. Empty: nothing fits, or not everything was asked. */
  name: string
  isResolved: boolean
  /** Something could not be read, so another name may be right. */
  failure?: string
  /** Reads it anew. */
  reload(): void
}

/** Which branch of the repository another one was made from, else the one that all others meet in. `directory`: a normalised path. */
export function useBranchBeginning(directory: string, branch: string | null, isWanted = true): BranchBeginning {
  const branches = useGitStore((state) => state.directories.get(directory)?.branches)
  const listFailure = useGitStore((state) => state.directories.get(directory)?.branchesError)
  const usual = useBaseBranch(directory)
  const [origin, setOrigin] = useState<{ branch: string; base: string | null; failure?: string } | null>(null)
  const [readings, setReadings] = useState(0)
  useEffect(() => {
    if (!isWanted || !branch) return
    let isOver = false
    const runtime = captureRuntime()
    const reading = fetchBranchCreatedFromBase(directory, branch).then(
      (base) => ({ branch, base }),
      (error: unknown) => ({ branch, base: null, failure: explainFailure(error) }),
    )
    // A list that was read before may lack the very branch that this one began from.
    void Promise.all([reading, fetchBranches(directory)]).then(([read]) => {
      if (!isOver && runtime.isCurrent()) setOrigin(read)
    })
    return () => {
      isOver = true
    }
  }, [directory, branch, isWanted, readings])
  const isResolved = (branches !== undefined || listFailure !== undefined) && origin?.branch === branch
  const began = origin?.branch === branch ? origin?.base?.replace(/^refs\/(heads\/)?/, '') : undefined
  // A colleague's branch begins as its copy on the remote, which has all the same commits.
  const isOwn = (name: string) => name.replace(/^remotes\/[^/]+\//, '') === branch
  const known = [began, began && `remotes/${began}`].find((name) => name && !isOwn(name) && branches?.all.includes(name))
  return {
    name: known ?? (isResolved ? usual.ref : ''),
    isResolved,
    failure: isResolved && !known ? (origin.failure ?? listFailure) : undefined,
    reload: () => setReadings((count) => count + 1),
  }
}
