import { useEffect, useState } from 'react'
import { captureRuntime } from '../../runtime/runtime-guard'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { useBaseBranch } from './use-base-branch'

type BranchBeginning = {
  /** In the form of `GitBranches`. Empty: nothing fits, or it wasn't read yet. */
  name: string
  /** The same without its remote. */
  plainName: string
  isResolved: boolean
  /** It could not be read, so another name may be right. */
  failure?: string
  /** Reads it anew. */
  reload(): void
}

/** `useBaseBranch` for those who can't take back what they do with it: read anew, and for this very branch, which is checked out. */
export function useBranchBeginning(directory: string, branch: string | null, isWanted = true): BranchBeginning {
  const current = useGitStore((state) => state.directories.get(directory)?.branches?.current)
  const failure = useGitStore((state) => state.directories.get(directory)?.branchesError)
  const base = useBaseBranch(directory)
  const [read, setRead] = useState<string | null>(null)
  const [readings, setReadings] = useState(0)
  useEffect(() => {
    if (!isWanted || !branch) return
    let isOver = false
    const runtime = captureRuntime()
    // A list that was read before may lack the very branch that this one began from.
    void fetchBranches(directory).then(() => {
      if (!isOver && runtime.isCurrent()) setRead(branch)
    })
    return () => {
      isOver = true
    }
  }, [directory, branch, isWanted, readings])
  const isResolved = read === branch && (current === branch || failure !== undefined)
  return {
    name: isResolved ? base.ref : '',
    plainName: isResolved ? base.name : '',
    isResolved,
    failure: isResolved ? failure : undefined,
    reload: () => setReadings((count) => count + 1),
  }
}
