import { join } from 'node:path'
import type { ChangedFile } from '../../../src/contract/git'
import { lstatOfMany } from '../../files/entry-state'
import { stateOf } from '../../http/asked-state'
import type { Checkout } from '../checkout'
import { readStatus } from './status'

/** Of these changes, and of what else is named. Git's letters stay the same however often a file is written. */
export async function stateOfChanges(root: string, files: readonly ChangedFile[], ...others: unknown[]): Promise<string> {
  const times = await Promise.all(
    files.map(async ({ path }) => {
      const stats = await lstatOfMany(join(root, path)).catch(() => null)
      return stats && [stats.mtimeMs, stats.size]
    }),
  )
  return stateOf(files, times, ...others)
}

/** Of all that goes when the whole checkout is set to another commit. New files stay. */
export async function readCheckoutState(checkout: Checkout): Promise<string> {
  const { files, commit } = await readStatus(checkout)
  return stateOfChanges(
    checkout.root,
    files.filter(({ index }) => index !== '?'),
    commit,
  )
}
