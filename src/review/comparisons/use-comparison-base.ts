import { useEffect, useState } from 'react'
import { useBaseBranch } from '../../git/branches/use-base-branch'
import { fetchBranches } from '../../git/state/git-state'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useAwaited } from '../../ui/use-awaited'
import { baseBranchOverrideKey, useBaseBranchOverrideStore } from './base-branch-override-store'
import { useBranchPlace } from '../../source-control/pulls/use-branch-place'
import { fetchBranchCreatedFromBase } from '../../git/history/comparison-api'

export type ComparisonBase = {
  /** Null: none is known. */
  ref: string | null
  /** The same branch here and on its remote: whichever is further is compared with. */
  refs: readonly string[]
  isChosen: boolean
  /** Everything was asked. */
  isResolved: boolean
}

/** In milliseconds. A host that doesn't answer keeps nobody from reading. */
const longestWait = 3_000

/** What a branch is compared with: what somebody chose, else where its open pull request leads, else where it began, else the branch that all others meet in. */
export function useComparisonBase(path: string, branch: string | null, isWanted: boolean): ComparisonBase {
  const directory = normalizePath(path)
  const branches = useGitStore((state) => state.directories.get(directory)?.branches)
  const failure = useGitStore((state) => state.directories.get(directory)?.branchesError)
  const override = useBaseBranchOverrideStore(({ overrides }) => (branch ? overrides[baseBranchOverrideKey(directory, branch)] : undefined))
  const usual = useBaseBranch(directory)
  const [origin, setOrigin] = useState<{ branch: string; base: string | null } | null>(null)
  useEffect(() => {
    if (!isWanted || !branch) return
    void fetchBranches(directory)
    let isOver = false
    const runtime = captureRuntime()
    fetchBranchCreatedFromBase(directory, branch)
      .catch(() => null)
      .then((base) => {
        if (!isOver && runtime.isCurrent()) setOrigin({ branch, base })
      })
    return () => {
      isOver = true
    }
  }, [directory, branch, isWanted])

  const place = useBranchPlace(directory, isWanted ? branch : null, isWanted)
  const isPullAwaited = useAwaited(isWanted && branch !== null && place.state === 'loading', branch, longestWait)
  const merged = place.state === 'ready' && place.pull?.state === 'open' ? place.pull.base : undefined

  const all = branches?.all ?? []
  const asRef = (name: string) => (name.startsWith('remotes/') ? `refs/${name}` : `refs/heads/${name}`)
  const chosen = override && all.some((name) => asRef(name) === override) ? override : null
  if (chosen) return { ref: chosen, refs: [chosen], isChosen: true, isResolved: true }
  // Another base would soon take the place of this one.
  if (isPullAwaited) return { ref: null, refs: [], isChosen: false, isResolved: false }
  const began = origin?.branch === branch ? origin?.base?.replace(/^refs\/(heads\/)?/, '') : undefined
  // A colleague's branch begins as its copy on the remote, which has all the same commits.
  const isOwn = (name: string) => name.replace(/^remotes\/[^/]+\//, '') === branch
  const ofPull = all.filter((name) => name.replace(/^remotes\/[^/]+\//, '') === merged)
  const known = [...ofPull, began, began && `remotes/${began}`].find((name) => name && !isOwn(name) && all.includes(name))
  const isResolved = (branches !== undefined || failure !== undefined) && origin?.branch === branch
  const name = known ?? (isResolved ? usual.ref : '')
  if (!name) return { ref: null, refs: [], isChosen: false, isResolved }
  const plain = name.replace(/^remotes\/[^/]+\//, '')
  const others = name.startsWith('remotes/')
    ? [plain]
    : [branches?.branches[name]?.tracking ? `remotes/${branches.branches[name].tracking}` : '']
  const refs = [name, ...others.filter((other) => other !== name && other !== branch && all.includes(other))]
  return { ref: asRef(name), refs: refs.map(asRef), isChosen: false, isResolved }
}
