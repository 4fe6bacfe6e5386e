import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { CheckoutPart, CheckoutParts } from '../../../src/contract/git-parts'
import { follow } from '../../processes/run-program'
import type { Checkout } from '../checkout'
import { findCommit, readCurrentBranch } from '../repository'
import { submodulePaths } from '../run/file-programs'
import { tryAskGit } from '../run/run-git'
import { startGit } from '../run/start-git'
import { endpointOf, listRemoteNames } from './remotes'

// Submodules and large files. They may come from other servers than the repository.

export async function readParts(checkout: Checkout): Promise<CheckoutParts> {
  const { root } = checkout
  const remoteUrl = await readRemoteUrl(root)
  const [submodules, large, canFetchLarge, bringsLarge] = await Promise.all([
    readSubmodules(root, remoteUrl),
    readLargeFiles(root, remoteUrl),
    hasLargeFileSupport(root),
    bringsLargeFiles(root),
  ])
  const modules = submodules.map(async (module): Promise<CheckoutPart> => {
    return { kind: 'submodule', path: module.path, endpoint: endpointOf(module.url), missing: (await findGap(root, module)) ? 1 : 0 }
  })
  return { parts: [...(await Promise.all(modules)), ...large], canFetchLarge, bringsLarge }
}

/** The remote that the branch follows: addresses of submodules can begin there. */
async function readRemoteUrl(root: string): Promise<string> {
  const named = await tryAskGit(root, ['config', '--get', `branch.${await readCurrentBranch(root)}.remote`])
  const remotes = await listRemoteNames(root)
  const remote = named.output.trim() || (remotes.length === 1 ? remotes[0]! : 'origin')
  return (await tryAskGit(root, ['remote', 'get-url', '--', remote])).output.trim()
}

/** `commit`: the one that the repository wants of it. Missing while that is in conflict. */
type Submodule = { name: string; path: string; url: string; commit?: string }

export async function readSubmodules(root: string, remoteUrl?: string): Promise<Submodule[]> {
  const base = remoteUrl ?? (await readRemoteUrl(root))
  const said = await readValues(root, ['--file', '.gitmodules'])
  const own = await readValues(root, ['--local'])
  // The list may name what is no submodule any more, or lies in another repository.
  const files = (await tryAskGit(root, ['ls-files', '-z', '--stage'])).output
  const paths = new Set(submodulePaths(files))
  const commits = new Map([...files.matchAll(/(?:^|\0)160000 (\w+) 0\t([^\0]+)/g)].map(([, commit, path = '']) => [path, commit]))
  const names = new Set([...said.keys()].flatMap((key) => /^submodule\.(.+)\.path$/s.exec(key)?.[1] ?? []))
  return [...names].flatMap((name) => {
    const path = said.get(`submodule.${name}.path`)
    const url = own.get(`submodule.${name}.url`) ?? said.get(`submodule.${name}.url`)
    return path && url && paths.has(path) ? [{ name, path, url: resolveUrl(base, url), commit: commits.get(path) }] : []
  })
}

/**
 * "absent": git has put none of its files here. "outdated": a pull, a merge or another branch wants another commit of it, and git has
 * left it where it was. Committed like that, it would go back for everyone. One that somebody has worked in, or moved on, is neither.
 */
export async function findGap(root: string, { path, commit }: Pick<Submodule, 'path' | 'commit'>): Promise<'absent' | 'outdated' | null> {
  const folder = join(root, path)
  if (!(await stat(join(folder, '.git')).catch(() => null))) return 'absent'
  // Git got it without the commit that was wanted, and has put no file there.
  const index = (await tryAskGit(folder, ['rev-parse', '--path-format=absolute', '--git-path', 'index'])).output.trim()
  if (index && !(await stat(index).catch(() => null))) return 'absent'
  const current = await findCommit(folder, 'HEAD')
  if (!commit || !current || current === commit) return null
  const says = async (place: string, ...args: string[]) => {
    const { isFine, output } = await tryAskGit(place, args)
    return isFine ? output.trim() !== '' : null
  }
  const hasChanges = await says(folder, 'status', '--porcelain', '--untracked-files=no')
  const hasOwnCommits = await says(folder, 'rev-list', '--max-count=1', 'HEAD', '--not', '--branches', '--remotes', '--tags')
  if (hasChanges !== false || hasOwnCommits !== false) return null
  // This may go through the whole history.
  const wasWanted = await says(
    root,
    'log',
    '--all',
    '--full-history',
    '--max-count=1',
    '--format=%H',
    `--find-object=${current}`,
    '--',
    path,
  )
  return wasWanted ? 'outdated' : null
}

/** The submodules among these paths that are only listed as changed because nobody has updated or could get them. */
export async function findOutdated(root: string, paths: readonly string[]): Promise<string[]> {
  const modules = (await readSubmodules(root)).filter(({ path }) => paths.includes(path))
  const gaps = await Promise.all(modules.map(async (module) => ((await findGap(root, module)) ? module.path : [])))
  return gaps.flat()
}

async function readValues(root: string, source: string[]): Promise<Map<string, string>> {
  const { output } = await tryAskGit(root, ['config', ...source, '--null', '--get-regexp', '^submodule\\..*\\.(path|url)$'])
  return new Map(
    output
      .split('\0')
      .filter(Boolean)
      .map((entry) => {
        const end = entry.indexOf('\n')
        return [entry.slice(0, end), entry.slice(end + 1)]
      }),
  )
}

/** As git reads them: "../other.git" lies beside the repository on its server. */
export function resolveUrl(base: string, url: string): string {
  let [place, rest] = [base.replace(/\/+$/, ''), url]
  if (!/^\.\.?\//.test(url)) return url
  for (let step = /^(\.\.?)\/+/.exec(rest); step; step = /^(\.\.?)\/+/.exec(rest)) {
    rest = rest.slice(step[0].length)
    if (step[1] === '..') place = place.replace(/(^|[/:])[^/:]*$/, (_part, separator: string) => (separator === ':' ? ':' : ''))
  }
  return (place.endsWith(':') ? `${place}${rest}` : `${place}/${rest}`).replace(/\/+$/, '')
}

// ---- large files

const mostLargeFiles = 5_000
const pointer = /^version https:\/\/git-lfs\.github\.com\/spec\/v1\n(?!<<<<<<<)/

async function readLargeFiles(root: string, remoteUrl: string): Promise<CheckoutPart[]> {
  const files = (await tryAskGit(root, ['ls-files', '-z', '--', ':(top,attr:filter=lfs)'], { variables: { GIT_LITERAL_PATHSPECS: '0' } }))
    .output
  const paths = files.split('\0').filter(Boolean).slice(0, mostLargeFiles)
  if (paths.length === 0) return []
  const own = (await tryAskGit(root, ['config', '--get', 'lfs.url'])).output.trim()
  const shared = own || (await tryAskGit(root, ['config', '--file', '.lfsconfig', '--get', 'lfs.url'])).output.trim()
  let missing = 0
  for (const path of paths) if (await isPointer(join(root, path))) missing += 1
  return [{ kind: 'lfs', path: null, endpoint: endpointOf(shared || remoteUrl), missing }]
}

export async function lacksLargeFiles(root: string): Promise<boolean> {
  return (await readLargeFiles(root, '')).some(({ missing }) => missing > 0)
}

/** In place of a file that is not here stand a few lines that name it. In a conflict there are those of both sides. */
async function isPointer(path: string): Promise<boolean> {
  const kind = await stat(path).catch(() => null)
  return kind !== null && kind.isFile() && kind.size <= 1_024 && pointer.test(await readFile(path, 'latin1'))
}

async function hasLargeFileSupport(root: string): Promise<boolean> {
  // Where it isn't installed, a repository could name any program by that name.
  return (await follow(startGit(root, 'read', ['lfs', 'version'], { settings: { 'alias.lfs': '' } }), root, {})).isFine
}

/** Users and repositories can have Git LFS leave large files where they are. */
export async function bringsLargeFiles(root: string): Promise<boolean> {
  const read = async (...source: string[]) =>
    (await tryAskGit(root, ['config', ...source, '--get-regexp', String.raw`^(filter\.lfs\.(process|smudge)|lfs\.fetch(in|ex)clude)$`]))
      .output
  const settings = await read()
  return /^filter\.lfs\..* \S/m.test(settings) && !/^lfs\.| --skip\b/m.test(settings + (await read('--file', '.lfsconfig')))
}
