import { createHash } from 'node:crypto'
import type { RepositoryContext } from '../../src/contract/source-control'
import type { Checkout } from '../git/checkout'
import { readRemotes } from '../git/network/remotes'

/** The id is the same for all worktrees, and after a restart. */
export function repositoryIdOf({ sharedData }: Checkout): string {
  return createHash('sha256').update(sharedData).digest('hex').slice(0, 32)
}

export async function readRepositoryContext(checkout: Checkout): Promise<RepositoryContext> {
  return { repositoryId: repositoryIdOf(checkout), remotes: await readRemotes(checkout.root) }
}
