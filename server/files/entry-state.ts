import { lstat, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { tryAskGit } from '../git/run/run-git'
import { stateOf } from '../http/asked-state'
import { isRepository } from './repositories'

/** For thousands of files: the function of "fs/promises" takes several times as long. */
export const lstatOfMany = promisify(lstat)

/** Begins the states that tell of new names alone. */
const namesMark = 'names '

export function isStateOfNames(state: string | null | undefined): boolean {
  return state?.startsWith(namesMark) ?? false
}

/**
 * Of all that is lost with a file, or with a folder and everything in it. Null: it can't be read. What git ignores can be made again,
 * and programs write into it all the time: of that only the names count. `namesOnly`: so it is with everything, for somebody who knows
 * that it changes.
 */
export async function readEntryState(path: string, namesOnly = false): Promise<string | null> {
  const stats = await lstatOfMany(path).catch(() => null)
  if (!stats) return null
  const [folder, name] = [dirname(path), basename(path)]
  if (await isIgnored(folder, name)) return String(stats.ino)
  if (!stats.isDirectory()) return namesOnly ? namesMark + stats.ino : stateOfFile(stats)
  const state = await readState(path, await listIgnored(folder, name), namesOnly)
  return state && namesOnly ? namesMark + state : state
}

function stateOfFile({ ino, size, mtimeMs }: Stats): string {
  return `${ino} ${size} ${mtimeMs}`
}

async function readState(path: string, ignored: ReadonlySet<string>, namesOnly: boolean): Promise<string | null> {
  if (ignored.has(path)) return 'ignored'
  const stats = await lstatOfMany(path).catch(() => null)
  if (!stats?.isDirectory()) return stats && (namesOnly ? 'file' : stateOfFile(stats))
  const entries = await readdir(path, { withFileTypes: true }).catch(() => [])
  // Another repository has rules of its own.
  const known = isRepository(entries) ? await listIgnored(path, '.') : ignored
  const namesOf = (isDirectory: boolean) =>
    entries
      .filter((entry) => entry.isDirectory() === isDirectory)
      .map(({ name }) => name)
      .sort()
  const files = await Promise.all(namesOf(false).map(async (name) => [name, await readState(join(path, name), known, namesOnly)]))
  const folders = []
  // One after the other: there may be hundreds of thousands of files in them.
  for (const name of namesOf(true)) folders.push([name, await readState(join(path, name), known, namesOnly)])
  return stateOf(stats.ino, files, folders)
}

async function isIgnored(folder: string, name: string): Promise<boolean> {
  // This command refuses to take paths as mere names. The leading "./" keeps them from being read as patterns.
  const options = { input: `./${name}\0`, variables: { GIT_LITERAL_PATHSPECS: '0' } }
  return tryAskGit(folder, ['check-ignore', '-z', '--stdin'], options).then(
    ({ output }) => output !== '',
    () => false,
  )
}

/** Folders of which git ignores everything stand for all that is in them. */
async function listIgnored(folder: string, name: string): Promise<Set<string>> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z', '--', name]
  const output = await tryAskGit(folder, args).then(
    (result) => result.output,
    () => '',
  )
  return new Set(
    output
      .split('\0')
      .filter(Boolean)
      .map((path) => join(folder, path.replace(/\/$/, ''))),
  )
}
