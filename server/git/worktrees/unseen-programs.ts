import { existsSync } from 'node:fs'
import type { WithheldParts } from '../../../src/contract/git-worktrees'
import { HttpFailure } from '../../http/failure'
import { findStrangeWork, isAllowed, noteAllowed, noteStrangeRemote, noteStrangeWork, type StrangeWork } from '../branches/strange-work'
import type { Checkout } from '../checkout'
import type { Credentials } from '../network/remote-credentials'
import { findBase, findCommit, readCurrentBranch } from '../repository'
import { tryAskGit } from '../run/run-git'
import { hasWithheldParts, listIncoming, withholdParts } from './withheld-parts'

// Where all files of a checkout are written, as in the project's own folder, nothing can be left out of a stranger's commits. So the user
// is asked before they come.

/**
 * Before a switch to `start`, of which the user has seen what that digest stands for. Answers what to note with the branch that is
 * checked out then.
 */
export async function requireSeen(
  root: string,
  start: string,
  digest: string | undefined,
  readVariables: () => Promise<string[]>,
): Promise<StrangeWork | null> {
  const work = await findStrangeWork(root, start)
  const commit = work && (await findCommit(root, start))
  if (!commit || (await isAllowed(root, work, commit)) || (await hasWithheldParts(root))) return work
  const range = `${await findBase(root, 'HEAD')}..${commit}`
  const parts = await listIncoming(root, range, { commands: [], variables: await readVariables() })
  if (parts.digest !== digest) {
    const reason = 'Somebody else has written this branch. Look at what it would start on this machine first.'
    throw new HttpFailure(409, reason, { code: 'programs-unseen', withheld: parts })
  }
  return { ...work, allowed: commit }
}

/**
 * What a pull of the checked out branch would bring from the stranger who has written it, as far as this machine knows. `incoming`: only
 * this comes, which may also be a commit from there.
 */
export async function findPullParts(root: string, incoming?: string): Promise<(WithheldParts & { from: string }) | null> {
  const work = await findStrangeWork(root, 'HEAD')
  if (!work?.source) return null
  // What people merge from elsewhere is their own decision.
  if (incoming !== undefined && incoming !== work.source && (await findStrangeWork(root, incoming))?.source !== work.source) return null
  const commit = await findCommit(root, incoming ?? work.source)
  if (!commit || (await isAllowed(root, work, commit)) || (await hasWithheldParts(root))) return null
  const parts = await listIncoming(root, `HEAD...${commit}`, { commands: [], variables: [] })
  return parts.files.length > 0 ? { ...parts, from: work.source.replace('refs/remotes/', '') } : null
}

/** For a worktree that was made before all of these marks were. */
export async function markWithheld(path: string): Promise<void> {
  if (!existsSync(path) || (await hasWithheldParts(path))) return
  await withholdParts(path)
  const source = (await tryAskGit(path, ['rev-parse', '--symbolic-full-name', '@{upstream}'])).output.trim() || undefined
  const [branch, remote] = [await readCurrentBranch(path), /^refs\/remotes\/(pr-[^/]+)\//.exec(source ?? '')?.[1]]
  if (branch !== 'HEAD') await noteStrangeWork(path, branch, { source })
  if (remote) await noteStrangeRemote(path, remote)
}

/**
 * Remotes that were added for a pull request before there were such marks, with the branches that follow them. Those of the user's own
 * and of the project's owners go without.
 */
export async function markPullRemotes({ accounts, bindings }: Credentials, checkout: Checkout): Promise<void> {
  const { root } = checkout
  const { output } = await tryAskGit(root, ['config', '--get-regexp', String.raw`^remote\.pr-.*\.(tagopt|strangework)$`])
  const settings = [...output.matchAll(/^remote\.(.+)\.(tagopt|strangework) /gm)]
  const marked = new Set(settings.flatMap(([, remote, setting]) => (setting === 'strangework' ? remote! : [])))
  const unmarked = settings.flatMap(([, remote]) => (marked.has(remote!) ? [] : remote!))
  if (unmarked.length === 0) return
  const { hosted } = await bindings.read(checkout)
  const isOfPull = (remote: string) => remote.startsWith('pr-')
  const owners = new Set(hosted.flatMap(({ remote, owner }) => (isOfPull(remote) ? [] : owner.toLowerCase())))
  for (const remote of unmarked) {
    const found = hosted.find((one) => one.remote === remote)
    const isUser = ({ accountId, ...place }: NonNullable<typeof found>) =>
      // Signed out, nobody can tell whose it is.
      accountId === null || accounts.userNameOf({ ...place, accountId }) === place.owner
    if (found && (owners.has(found.owner.toLowerCase()) || isUser(found))) continue
    await noteStrangeRemote(root, remote)
    const followers = await tryAskGit(root, ['for-each-ref', '--format=%(upstream) %(refname:lstrip=2)', 'refs/heads'])
    for (const [, source, branch] of followers.output.matchAll(/^(\S+) (.+)$/gm)) {
      const isNew = source!.startsWith(`refs/remotes/${remote}/`) && !(await findStrangeWork(root, `refs/heads/${branch}`))
      if (isNew) await noteStrangeWork(root, branch!, { source })
    }
  }
}

export async function allowPull(root: string): Promise<void> {
  const source = (await findStrangeWork(root, 'HEAD'))?.source
  if (source) await noteAllowed(root, source)
}
