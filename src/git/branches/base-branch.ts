type BaseBranchInputs = {
  /** Remotes whose branches may be a base. */
  remoteNames: ReadonlySet<string>
  /** All of the repository. */
  knownRemoteNames?: ReadonlySet<string>
  localBranches: readonly string[]
  worktreeCreatedFromBranch?: string
  rootBranchHint?: string
  defaultBranch?: string
  fallbackToConventional?: boolean
  /** The current branch: never the answer. */
  headBranch?: string
}

/** What a branch is compared with, or merged into, unless the user chooses. Empty: nothing fits. */
export function resolveDefaultBaseBranch(inputs: BaseBranchInputs): string {
  const { localBranches, worktreeCreatedFromBranch, rootBranchHint, defaultBranch, fallbackToConventional = true, headBranch } = inputs
  const candidates = [worktreeCreatedFromBranch, rootBranchHint, defaultBranch].map((name) => plainBranchName(name, inputs))
  const found = candidates.find((name) => name && name !== headBranch?.trim())
  if (found || !fallbackToConventional) return found ?? ''
  const usual = ['main', 'master', 'develop'].find((name) => localBranches.includes(name)) ?? 'main'
  return usual === headBranch?.trim() ? '' : usual
}

function plainBranchName(
  given: string | undefined,
  { localBranches, remoteNames, knownRemoteNames = remoteNames }: BaseBranchInputs,
): string {
  const name = given?.trim() ?? ''
  if (name === 'HEAD' || localBranches.includes(name)) return name === 'HEAD' ? '' : name
  const plain = name
    .replace(/^refs\/heads\//, '')
    .replace(/^heads\//, '')
    .replace(/^remotes\//, '')
  const remote = findRemote(plain, knownRemoteNames)
  if (!remote) return plain
  return remoteNames.has(remote) ? plain.slice(remote.length + 1).trim() || plain : ''
}

/** Whose branch "remote/branch" is. Names of remotes and of branches may hold "/" themselves. */
export function findRemote(name: string, remotes: Iterable<string>): string | undefined {
  return [...remotes].filter((remote) => name.startsWith(`${remote}/`)).toSorted((one, other) => other.length - one.length)[0]
}

type BaseRefOptions = {
  localBranches: readonly string[]
  /** As "remote/branch". */
  remoteBranches: readonly string[]
  remoteNames: ReadonlySet<string>
  primaryRemote?: string
}

/** The exact ref of a base: as it is on the primary remote, else the local branch. Null: there is none. */
export function resolveBaseRef(given: string | undefined, options: BaseRefOptions): string | null {
  const { localBranches, remoteBranches, remoteNames, primaryRemote } = options
  const ref = given?.trim() ?? ''
  if (ref.startsWith('refs/heads/')) return localBranches.includes(ref.slice('refs/heads/'.length)) ? ref : null
  let name = ref.replace(/^refs\/remotes\//, '').replace(/^remotes\//, '')
  const remote = findRemote(name, remoteNames)
  if (remote && !localBranches.includes(name)) {
    if (remote !== primaryRemote) return null
    name = name.slice(remote.length + 1)
  }
  if (!name) return null
  if (primaryRemote && remoteBranches.includes(`${primaryRemote}/${name}`)) return `${primaryRemote}/${name}`
  return localBranches.includes(name) ? `refs/heads/${name}` : null
}
