import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileSafely } from '../../storage/json-file'
import { readRegularFile } from '../../storage/regular-file'
import type { Checkout } from '../checkout'

// Which stashes of a checkout are to come back. It stands beside git's own data: no window and no server has to live until then.

const fileOf = ({ ownData }: Checkout) => join(ownData, 'MORVALEN_STASHES')

/** Their commits, newest first. Somebody may have dropped them in a terminal. */
export async function readMarkedStashes(checkout: Checkout): Promise<string[]> {
  return (await readRegularFile(fileOf(checkout)).then(String, () => '')).split('\n').filter(Boolean)
}

export async function markStash(checkout: Checkout, commit: string): Promise<void> {
  await write(checkout, [commit, ...(await readMarkedStashes(checkout))])
}

export async function unmarkStash(checkout: Checkout, commit: string): Promise<void> {
  const marked = await readMarkedStashes(checkout)
  if (marked.includes(commit)) await write(checkout, marked.filter((other) => other !== commit))
}

async function write(checkout: Checkout, commits: string[]): Promise<void> {
  if (commits.length > 0) await writeFileSafely(fileOf(checkout), `${commits.join('\n')}\n`)
  else await rm(fileOf(checkout), { force: true })
}
