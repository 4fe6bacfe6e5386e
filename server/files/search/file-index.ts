import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { tryAskGit } from '../../git/run/run-git'
import { isRepository, isWorthEntering } from '../repositories'

const freshFor = 2_000
const collectTime = 5_000
/** For hidden folders, after all others: in a user's own folder programs keep more files there than anybody looks for. */
const hiddenTime = 1_000
const mostFiles = 200_000

/** What is looked into. Outside of repositories nothing says what is ignored, except for what packages bring along. */
type Reach = { includeHidden?: boolean; respectGitignore?: boolean }

type FileList = {
  /** Relative to the folder, with "/". */
  files: string[]
  /** Hidden files, with a dot before a name, that belong to a repository all the same. */
  trackedHidden: ReadonlySet<string>
}

const lists = new Map<string, { since: number; list: Promise<FileList> }>()

/**
 * The files below a folder, usually without those that git ignores. Words typed one after another and the many file names of one
 * answer share a list. It may still hold files that have been deleted.
 */
export function listFiles(root: string, { includeHidden = false, respectGitignore = true }: Reach = {}): Promise<FileList> {
  const now = performance.now()
  for (const [key, { since }] of lists) {
    if (now - since > freshFor) lists.delete(key)
  }
  const key = JSON.stringify([root, includeHidden, respectGitignore])
  const known = lists.get(key)
  if (known) return known.list
  const list = collectFiles(root, { includeHidden, respectGitignore })
  lists.set(key, { since: now, list })
  return list
}

export function isHidden(path: string): boolean {
  return /(^|\/)\./.test(path)
}

/** The first `count` of these files that are there. */
export async function firstExisting(root: string, files: string[], count: number): Promise<string[]> {
  const found: string[] = []
  for (let start = 0; start < files.length && found.length < count; start += count) {
    const some = files.slice(start, start + count)
    const stats = await Promise.all(some.map((file) => stat(join(root, file)).catch(() => null)))
    found.push(...some.filter((_file, index) => stats[index]?.isFile()))
  }
  return found.slice(0, count)
}

async function collectFiles(root: string, reach: Required<Reach>): Promise<FileList> {
  const files: string[] = []
  const trackedHidden = new Set<string>()
  // Relative to the root, each with a closing "/".
  const folders = ['']
  const hiddenFolders: string[] = []
  const lookInto = async (waiting: string[], time: number) => {
    const end = performance.now() + time
    for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
      if (files.length > mostFiles || performance.now() > end) break
      const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
      // The root itself may lie inside a repository.
      const known = folder === '' || isRepository(entries) ? await listRepositoryFiles(join(root, folder), reach) : null
      for (const path of known?.tracked ?? []) if (isHidden(path)) trackedHidden.add(folder + path)
      for (const path of known?.all ?? entries.filter((entry) => !entry.isDirectory() || isReached(entry, reach)).map(pathOfEntry)) {
        const found = folder + path
        const list = !path.endsWith('/') ? files : isHidden(found) ? hiddenFolders : folders
        list.push(found)
      }
    }
  }
  await lookInto(folders, collectTime)
  await lookInto(hiddenFolders, hiddenTime)
  return { files, trackedHidden }
}

function isReached(entry: Dirent, { includeHidden, respectGitignore }: Required<Reach>): boolean {
  if (isWorthEntering(entry)) return true
  return entry.name === 'node_modules' ? !respectGitignore : includeHidden && entry.name !== '.git'
}

function pathOfEntry(entry: { name: string; isDirectory(): boolean }): string {
  return entry.isDirectory() ? `${entry.name}/` : entry.name
}

/** Null outside a repository. Of another repository inside this one git names only the folder, with a closing "/". */
async function listRepositoryFiles(folder: string, { respectGitignore }: Reach): Promise<{ tracked: string[]; all: string[] } | null> {
  const signal = AbortSignal.timeout(collectTime)
  const list = (...kind: string[]) => tryAskGit(folder, ['ls-files', '-z', ...kind], { signal }).catch(() => null)
  const [known, created] = await Promise.all([
    list('--recurse-submodules'),
    list('--others', ...(respectGitignore ? ['--exclude-standard'] : [])),
  ])
  if (!known?.isFine) return null
  // For new files git looks into every folder, and may have no time for all. Then its last word is cut off.
  const output = created?.output ?? ''
  const [tracked, others] = [known.output, output.slice(0, output.lastIndexOf('\0') + 1)].map((paths) => paths.split('\0').filter(Boolean))
  return { tracked: tracked!, all: [...new Set([...tracked!, ...others!])] }
}
