import { lstat } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { stateOf } from '../http/asked-state'

/** For thousands of files: the function of "fs/promises" takes several times as long. */
export const lstatOfMany = promisify(lstat)

/** Of all that is lost with a file, or with a folder and everything in it. Null: it can't be read. */
export async function readEntryState(path: string): Promise<string | null> {
  const stats = await lstatOfMany(path).catch(() => null)
  if (!stats?.isDirectory()) return stats && `${stats.ino} ${stats.size} ${stats.mtimeMs}`
  const entries = await readdir(path, { withFileTypes: true }).catch(() => [])
  const namesOf = (isDirectory: boolean) => entries.filter((entry) => entry.isDirectory() === isDirectory).map(({ name }) => name).sort()
  const files = await Promise.all(namesOf(false).map(async (name) => [name, await readEntryState(join(path, name))]))
  const folders = []
  // One after the other: there may be hundreds of thousands of files in them.
  for (const name of namesOf(true)) folders.push([name, await readEntryState(join(path, name))])
  return stateOf(stats.ino, files, folders)
}
