import type { GitBranches } from '../../../src/contract/git'
import { HttpFailure } from '../../http/failure'
import { readCurrentBranch } from '../repository'
import { askGit, tryAskGit } from '../run/run-git'

const format = ['refname', 'objectname', 'symref', 'upstream:short', 'upstream:remotename', 'upstream:track', 'worktreepath']
  .map((field) => `%(${field})`)
  .join('%00')

export async function readBranches(root: string, { onlyLocal = false } = {}): Promise<GitBranches> {
  const places = onlyLocal ? ['refs/heads'] : ['refs/heads', 'refs/remotes']
  const [current, output] = await Promise.all([readCurrentBranch(root), askGit(root, ['for-each-ref', `--format=${format}`, ...places])])
  const branches = new Map<string, GitBranches['branches'][string]>()
  const defaultBranches = new Map<string, string>()
  for (const line of output.split('\n').filter(Boolean)) {
    const [ref = '', commit = '', leadsTo, tracking, remoteName, distance = '', worktree] = line.split('\0')
    const remote = /^refs\/remotes\/(.+)\/HEAD$/.exec(ref)?.[1]
    if (remote) {
      if (leadsTo) defaultBranches.set(remote, leadsTo.slice(`refs/remotes/${remote}/`.length))
      continue
    }
    const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(distance)?.[1] ?? 0)
    const isTracking = Boolean(tracking) && distance !== '[gone]'
    // A branch of the same repository is followed on the remote ".".
    const trackedRemote = remoteName === '.' ? undefined : remoteName || undefined
    const upstream = isTracking && { tracking, trackedRemote, ahead: count('ahead'), behind: count('behind') }
    const name = ref.replace(/^refs\/(heads\/)?/, '')
    branches.set(name, { commit, ...upstream, ...(worktree && name !== current && { worktree }) })
  }
  return {
    current,
    all: [...branches.keys()],
    branches: Object.fromEntries(branches),
    defaultBranches: Object.fromEntries(defaultBranches),
  }
}

/** Of branches that follow none of a remote. What isn't there any more has no count. */
export async function countUnpushed(root: string, branches: string[]): Promise<Record<string, number>> {
  // Without a remote all of the history would count.
  if (!(await askGit(root, ['for-each-ref', '--count=1', 'refs/remotes'])).trim()) return {}
  const counts = await Promise.all(
    branches.map(async (name) => {
      const { isFine, output } = await tryAskGit(root, ['rev-list', '--count', `refs/heads/${name}`, '--not', '--remotes'])
      return isFine ? [[name, Number(output)] as const] : []
    }),
  )
  return Object.fromEntries(counts.flat())
}

/** Git allows many more, but for most names nobody has to ask it. */
const plainBranchName = /^\w[\w-]*(\/\w[\w-]*)*$/

/** By git's own rules. What begins with "-" would be read as an option. */
export async function requireBranchName(root: string, name: string | undefined): Promise<string> {
  const isPossible = name && !name.startsWith('-') && name !== 'HEAD'
  if (isPossible && (plainBranchName.test(name) || (await tryAskGit(root, ['check-ref-format', `refs/heads/${name}`])).isFine)) return name
  throw new HttpFailure(400, `"${name ?? ''}" cannot be the name of a branch.`, { code: 'invalid_branch', branch: name ?? '' })
}

/** The name itself, else with the first number that frees it. Git cannot hold "a" and "a/b" side by side. */
export function freeBranchName(wanted: string, taken: readonly string[]): string {
  const parts = wanted.split('/')
  let name = ''
  for (const [position, part] of parts.entries()) {
    const isTaken = (candidate: string) =>
      taken.some((other) => {
        return other === candidate || (position === parts.length - 1 && other.startsWith(`${candidate}/`))
      })
    name = firstFree(name ? `${name}/${part}` : part, isTaken)
  }
  return name
}

export function firstFree(name: string, isTaken: (name: string) => boolean): string {
  let free = name
  for (let number = 2; isTaken(free); number += 1) free = `${name}-${number}`
  return free
}
