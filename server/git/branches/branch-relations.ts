import type { GitStatus } from '../../../src/contract/git'
import type { BindingRead } from '../../../src/contract/source-control'
import type { Checkout } from '../checkout'
import { askGit, tryAskGit } from '../run/run-git'
import { findPushPlace } from './push-place'

type Relations = Pick<GitStatus, 'pushPlace' | 'upstreamComparison'>

/** How a branch stands to the remotes. */
export async function readRelations(
  checkout: Checkout,
  { current, commit, tracking }: GitStatus,
  remotes: BindingRead['remotes'],
): Promise<Relations> {
  if (remotes.length === 0 || current === 'HEAD') return {}
  const hasOriginal = commit && remotes.length > 1 && remotes.some(({ name }) => name === 'upstream')
  const [pushPlace, upstreamComparison] = await Promise.all([
    readPushPlace(checkout, current, commit, remotes),
    hasOriginal ? compareWithUpstream(checkout.root, commit, tracking) : undefined,
  ])
  return { ...(pushPlace && { pushPlace }), ...(upstreamComparison && { upstreamComparison }) }
}

async function readPushPlace(
  checkout: Checkout,
  current: string,
  commit: string | null,
  remotes: BindingRead['remotes'],
): Promise<GitStatus['pushPlace']> {
  const place = await findPushPlace(checkout, remotes, current)
  if (!place) return undefined
  const { remote, branch, follows } = place
  const distance = commit && (await countDistance(checkout.root, commit, `refs/remotes/${remote}/${branch}`))
  return { remote, branch, ...(distance && { distance }), ...(follows === 'nothing' && { isToBeFollowed: true }) }
}

/** Undefined: there is no such branch. */
async function countDistance(root: string, commit: string, ref: string): Promise<{ ahead: number; behind: number } | undefined> {
  const { isFine, output } = await tryAskGit(root, ['rev-list', '--left-right', '--count', `${commit}...${ref}`, '--'])
  const [ahead = 0, behind = 0] = output.trim().split('\t').map(Number)
  return isFine ? { ahead, behind } : undefined
}

/**
 * Whoever works in a fork has the original under this name. Compared with the commit that the status names: the branch may have
 * moved on since, and what shows together must belong together.
 */
async function compareWithUpstream(root: string, commit: string, tracking: string | null): Promise<GitStatus['upstreamComparison']> {
  const place = 'refs/remotes/upstream'
  const format = '--format=%(refname:lstrip=3) %(symref:lstrip=3)'
  const known = new Map(
    (await askGit(root, ['for-each-ref', format, `${place}/HEAD`, `${place}/main`, `${place}/master`]))
      .split('\n')
      .filter(Boolean)
      .map((line) => line.split(' ') as [string, string]),
  )
  // Git learns which branch is the main one only when it clones.
  const branch = known.get('HEAD') || ['main', 'master'].find((name) => known.has(name))
  if (!branch || tracking === `upstream/${branch}`) return undefined
  const distance = await countDistance(root, commit, `${place}/${branch}`)
  return distance && { remote: 'upstream', branch, ...distance }
}
