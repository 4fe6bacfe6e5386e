import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileDiffInfo, VcsBranch } from '@opencode-ai/client'
import { splitPatches } from '../../git/split-patches'
import { diffFile } from '../tools/files/file-diff'
import { git } from '../tools/files/git'

const largestNewFile = 2 * 1024 * 1024

export async function readBranch(directory: string): Promise<VcsBranch> {
  const current = await git(directory, ['symbolic-ref', '--quiet', '--short', 'HEAD'])
  const standard = await defaultBranch(directory)
  return {
    ...(current.code === 0 ? { current: current.stdout.trim() } : {}),
    ...(standard ? { default: standard } : {}),
  }
}

async function defaultBranch(directory: string): Promise<string | null> {
  const remote = await git(directory, ['symbolic-ref', '--quiet', '--short', 'refs/remotes/origin/HEAD'])
  if (remote.code === 0) return remote.stdout.trim().replace(/^origin\//, '')
  for (const name of ['main', 'master']) {
    if ((await git(directory, ['show-ref', '--verify', '--quiet', `refs/heads/${name}`])).code === 0) return name
  }
  return null
}

/** What differs below a folder from the last commit, or from where the branch left the default one. Empty outside of a repository. */
export async function readChanges(directory: string, mode: 'working' | 'branch', context = 3): Promise<FileDiffInfo[]> {
  const base = await baseCommit(directory, mode)
  if (!base) return []
  const [changed, added] = await Promise.all([trackedChanges(directory, base, context), newFiles(directory)])
  return [...changed, ...added].sort((one, other) => (one.file < other.file ? -1 : 1))
}

async function baseCommit(directory: string, mode: 'working' | 'branch'): Promise<string | null> {
  if ((await git(directory, ['rev-parse', '--is-inside-work-tree'])).stdout.trim() !== 'true') return null
  const head = await git(directory, ['rev-parse', '--verify', '--quiet', 'HEAD'])
  // Before the first commit everything counts from the empty tree.
  if (head.code !== 0) return (await git(directory, ['hash-object', '-t', 'tree', '/dev/null'])).stdout.trim()
  const standard = mode === 'branch' ? await defaultBranch(directory) : null
  const fork = standard ? await git(directory, ['merge-base', 'HEAD', standard]) : null
  return fork?.code === 0 ? fork.stdout.trim() : head.stdout.trim()
}

async function trackedChanges(directory: string, base: string, context: number): Promise<FileDiffInfo[]> {
  const options = ['--no-ext-diff', '--no-textconv', '--no-color', '--no-renames', '--relative', '--src-prefix=a/', '--dst-prefix=b/']
  const [counts, kinds, patches] = await Promise.all([
    git(directory, ['diff', ...options, '--numstat', '-z', base, '--']),
    git(directory, ['diff', ...options, '--name-status', '-z', base, '--']),
    git(directory, ['diff', ...options, `--unified=${context}`, base, '--']),
  ])
  // The three answers list the same files in the same order.
  const texts = splitPatches(patches.stdout)
  const status = kinds.stdout.split('\0').filter((_, index) => index % 2 === 0)
  return counts.stdout.split('\0').filter(Boolean).map((line, index) => {
    const [additions, deletions, ...path] = line.split('\t')
    return {
      file: path.join('\t'),
      patch: texts[index]?.join('') ?? '',
      // Binary files have a dash for their counts.
      additions: Number(additions) || 0,
      deletions: Number(deletions) || 0,
      status: status[index] === 'A' ? 'added' : status[index] === 'D' ? 'deleted' : 'modified',
    }
  })
}

async function newFiles(directory: string): Promise<FileDiffInfo[]> {
  const listed = await git(directory, ['ls-files', '--others', '--exclude-standard', '-z'])
  const files = listed.stdout.split('\0').filter((path) => path && !path.endsWith('/'))
  return Promise.all(files.map(async (file) => {
    const path = join(directory, file)
    const entry = await stat(path).catch(() => null)
    const content = entry?.isFile() && entry.size <= largestNewFile ? await readFile(path).catch(() => null) : null
    if (!content || content.includes(0)) return { file, patch: '', additions: 0, deletions: 0, status: 'added' as const }
    return diffFile(file, null, content.toString('utf8'))
  }))
}
