import type { GitStatus } from '../../../src/contract/git'
import type { Checkout } from '../checkout'
import { listRemoteNames } from '../network/remotes'
import { askGit, tryAskGit } from '../run/run-git'

type Relations = Pick<GitStatus, 'pushRemote' | 'upstreamComparison'>

/** How a branch stands to remotes that it doesn't follow. With a single one there is nothing to tell. */
export async function readRelations({ root }: Checkout, { current, commit, tracking }: GitStatus): Promise<Relations> {
  const remotes = await listRemoteNames(root)
  if (remotes.length < 2 || !commit || current === 'HEAD') return {}
  const [pushRemote, upstreamComparison] = await Promise.all([
    tracking ? undefined : readPushRemote(root, current),
    remotes.includes('upstream') ? compareWithUpstream(root, commit, tracking) : undefined,
  ])
  return { ...(pushRemote && { pushRemote }), ...(upstreamComparison && { upstreamComparison }) }
}

/** Where git itself would push the branch, when somebody has told it. */
async function readPushRemote(root: string, branch: string): Promise<string | undefined> {
  const { output } = await tryAskGit(root, ['for-each-ref', '--format=%(push:remotename)', `refs/heads/${branch}`])
  return output.split('\n')[0] || undefined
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
  const { isFine, output } = await tryAskGit(root, ['rev-list', '--left-right', '--count', `${commit}...${place}/${branch}`])
  const [ahead = 0, behind = 0] = output.trim().split('\t').map(Number)
  return isFine ? { remote: 'upstream', branch, ahead, behind } : undefined
}
