import { useBranchBeginning } from '../../git/branches/use-branch-beginning'
import { useGitStore } from '../../git/state/git-store'
import { normalizePath } from '../../lib/paths'
import { useAwaited } from '../../ui/use-awaited'
import { baseBranchOverrideKey, useBaseBranchOverrideStore } from './base-branch-override-store'
import { useBranchPlace } from '../../source-control/pulls/use-branch-place'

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
  const override = useBaseBranchOverrideStore(({ overrides }) => (branch ? overrides[baseBranchOverrideKey(directory, branch)] : undefined))
  const beginning = useBranchBeginning(directory, branch, isWanted)
  const place = useBranchPlace(directory, isWanted ? branch : null, isWanted)
  const isPullAwaited = useAwaited(isWanted && branch !== null && place.state === 'loading', branch, longestWait)
  const merged = place.state === 'ready' && place.pull?.state === 'open' ? place.pull.base : undefined

  const all = branches?.all ?? []
  const asRef = (name: string) => (name.startsWith('remotes/') ? `refs/${name}` : `refs/heads/${name}`)
  const chosen = override && all.some((name) => asRef(name) === override) ? override : null
  if (chosen) return { ref: chosen, refs: [chosen], isChosen: true, isResolved: true }
  // Another base would soon take the place of this one.
  if (isPullAwaited) return { ref: null, refs: [], isChosen: false, isResolved: false }
  const ofPull = all.find((name) => name.replace(/^remotes\/[^/]+\//, '') === merged && merged !== branch)
  const { isResolved } = beginning
  const name = ofPull ?? beginning.name
  if (!name) return { ref: null, refs: [], isChosen: false, isResolved }
  const plain = name.replace(/^remotes\/[^/]+\//, '')
  const others = name.startsWith('remotes/')
    ? [plain]
    : [branches?.branches[name]?.tracking ? `remotes/${branches.branches[name].tracking}` : '']
  const refs = [name, ...others.filter((other) => other !== name && other !== branch && all.includes(other))]
  return { ref: asRef(name), refs: refs.map(asRef), isChosen: false, isResolved }
}
