import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { tryAskGit } from '../../git/run/run-git'
import { isRepository, isWorthEntering } from '../repositories'

const freshFor = 2_000
const collectTime = 5_000
const mostFiles = 200_000

const lists = new Map<string, { since: number; files: Promise<string[]> }>()

/**
 * The files below a folder that git does not ignore, relative to it, with "/". Words typed one after another and the
 * many file names of one answer share a list. It may still hold files that have been deleted.
 */
export function listFiles(root: string): Promise<string[]> {
  const now = performance.now()
  for (const [folder, { since }] of lists) {
    if (now - since > freshFor) lists.delete(folder)
  }
  const known = lists.get(root)
  if (known) return known.files
  const files = collectFiles(root)
  lists.set(root, { since: now, files })
  return files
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

async function collectFiles(root: string): Promise<string[]> {
  const end = performance.now() + collectTime
  const files: string[] = []
  // Relative to the root, each with a closing "/".
  const folders = ['']
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    if (files.length > mostFiles || performance.now() > end) break
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
    // The root itself may lie inside a repository.
    const known = folder === '' || isRepository(entries) ? await listRepositoryFiles(join(root, folder)) : null
    for (const path of known ?? entries.filter((entry) => isWorthEntering(entry) || !entry.isDirectory()).map(pathOfEntry)) {
      ;(path.endsWith('/') ? folders : files).push(folder + path)
    }
  }
  return files
}

function pathOfEntry(entry: { name: string; isDirectory(): boolean }): string {
  return entry.isDirectory() ? `${entry.name}/` : entry.name
}

/** Null outside a repository. Of another repository inside this one git names only the folder, with a closing "/". */
async function listRepositoryFiles(folder: string): Promise<string[] | null> {
  const signal = AbortSignal.timeout(collectTime)
  const list = (...kind: string[]) => tryAskGit(folder, ['ls-files', '-z', ...kind], { signal }).catch(() => null)
  const [known, created] = await Promise.all([list('--recurse-submodules'), list('--others', '--exclude-standard')])
  if (!known?.isFine) return null
  // For new files git looks into every folder, and may have no time for all. Then its last word is cut off.
  const output = created?.output ?? ''
  return [...new Set((known.output + output.slice(0, output.lastIndexOf('\0') + 1)).split('\0'))].filter(Boolean)
}
