import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { readRegularFile } from '../storage/regular-file'
import type { Checkout } from './checkout'

// Windows ask the same of all their repositories whenever they open. What git says of branches and worktrees is remembered
// until git's own files have changed, whoever changed them.

const answers = new Map<string, { stamp: string; answer: Promise<unknown> }>()
const mostAnswers = 3_000
/** Some disks note times in steps of two seconds: a newer change could hide behind an older one. */
const settledAfter = 2_000

/** `question` tells the answers about one checkout apart. They may depend on refs, worktrees and settings, not on files. */
export async function remember<Answer>(checkout: Checkout, question: string, ask: () => Promise<Answer>): Promise<Answer> {
  const key = `${checkout.ownData}\n${question}`
  const stamp = await stampOf(checkout)
  const known = answers.get(key)
  if (stamp !== null && known?.stamp === stamp) return known.answer as Promise<Answer>
  const answer = ask()
  if (stamp === null) return answer
  if (answers.size >= mostAnswers) answers.clear()
  const entry = { stamp, answer }
  answers.set(key, entry)
  answer.catch(() => answers.get(key) === entry && answers.delete(key))
  return answer
}

/** Null: something has changed just now. */
async function stampOf(checkout: Checkout): Promise<string | null> {
  const stats = await readPlaces(checkout)
  const newest = Math.max(...stats.map((found) => found?.ctimeMs ?? 0))
  return Date.now() - newest < settledAfter ? null : describe(stats)
}

/** Another text after each change of a branch or tag, in whichever checkout it was made. */
export async function readRefsStamp(checkout: Checkout): Promise<string> {
  return createHash('sha256')
    .update(describe(await readPlaces(checkout)))
    .digest('base64url')
    .slice(0, 16)
}

const describe = (stats: readonly (Stats | null)[]) => stats.map((found) => found && `${found.ino} ${found.ctimeMs}`).join()

/** Git replaces its files and never writes into them, which also changes their folder. */
async function readPlaces({ ownData, sharedData }: Checkout): Promise<(Stats | null)[]> {
  const list = join(sharedData, 'worktrees')
  const worktrees = (await readdir(list).catch(() => [])).map(async (name) => {
    // The file `gitdir` names another one in the worktree's own folder, which may be gone.
    const link = join(list, name, 'gitdir')
    return [join(list, name, 'HEAD'), link, (await readRegularFile(link).then(String, () => link)).trim()]
  })
  const places = [
    ...['HEAD', 'config', 'packed-refs', 'reftable'].map((name) => join(sharedData, name)),
    join(ownData, 'HEAD'),
    list,
    ...(await Promise.all(worktrees)).flat(),
    ...(await foldersBelow(join(sharedData, 'refs'))),
  ]
  return Promise.all(places.map((place) => stat(place).catch(() => null)))
}

async function foldersBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const inner = entries.filter((entry) => entry.isDirectory()).map((entry) => foldersBelow(join(folder, entry.name)))
  return [folder, ...(await Promise.all(inner)).flat()]
}
