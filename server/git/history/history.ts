/*
 * Runs git for a checkout and parses its NUL-separated output into pages of history, the details
 * of a commit, the diff of one file in it, and the number of commits that only a detached HEAD
 * reaches. Paging has two steps: the ordered hashes come from lists shared between calls, then a
 * second git call reads the details of just that page. A caller hands back the version of an
 * earlier page, so pages from different orders don't get mixed. The readers of one commit first
 * resolve its name to a hash and compare it with its first parent.
 */
import { createHash } from 'node:crypto'
import type { GitDiff } from '../../../src/contract/git-changes'
import type { CommitDetails, CommitFile, HistoryPage, HistoryRef } from '../../../src/contract/git-history'
import { askPatch, describeDiff } from '../changes/diffs'
import { readStored } from '../changes/file-versions'
import type { Checkout } from '../checkout'
import { findBase, findCommit, isEndOfClone, readCurrentBranch } from '../repository'
import { refuseEndless } from '../run/endless-trees'
import { askGit, tryAskGit } from '../run/run-git'
import { cutSubject, requireCommit } from './log'

type PageRequest = { isAll: boolean; skip: number; count: number; version?: string }

/** In milliseconds. */
const latestTime = 8.64e15

/**
 * The order must match the destructuring in `readHistoryPage`, which takes the output in groups of
 * six.
 */
const format = ['%H', '%P', '%at', '%an', '%D', '%s'].join('%x00')

/** A page of a list whose order is worked out only once: for that git has to walk through the whole history. */
export async function readHistoryPage(checkout: Checkout, request: PageRequest): Promise<HistoryPage> {
  const { isAll, skip, count, version: known } = request
  const { hashes, version } = await listCommits(checkout, isAll)
  const total = hashes.length
  // The branch has other commits by now, as after every push: the caller sees it by the version.
  if (known && known !== version) return { commits: [], total, version }
  const input = hashes.slice(skip, skip + count).join('\n')
  if (!input) return { commits: [], total, version }
  // `--no-walk=unsorted` keeps the order of the hashes on stdin and doesn't go on to their
  // parents.
  const output = await askGit(checkout.root, ['log', '-z', '--no-walk=unsorted', '--stdin', '--decorate=full', `--format=${format}`], {
    input,
  })
  const words = output.split('\0')
  const commits: HistoryPage['commits'] = []
  // Two commits give 12 fields and an empty word after the last NUL, 13 in all: at 12 the check 17
  // < 13 fails, so that word makes no commit.
  for (let at = 0; at + 5 < words.length; at += 6) {
    const [hash = '', parents = '', seconds, author = '', names = '', subject = ''] = words.slice(at, at + 6)
    commits.push({
      hash,
      parents: parents.split(' ').filter(Boolean),
      subject: cutSubject(subject),
      author: cutSubject(author),
      // Git also takes years that no calendar here has.
      time: Math.min(Number(seconds) * 1000, latestTime),
      refs: parseRefs(names),
    })
  }
  return { commits, total, version }
}

/** The last ones, the newest at the end. One of a hundred thousand commits takes some megabytes. */
const lists = new Map<string, { version: string; hashes: Promise<string[]> }>()
const mostLists = 6

async function listCommits({ root, ownData }: Checkout, isAll: boolean): Promise<{ hashes: string[]; version: string }> {
  const [head, branch, refs] = await Promise.all([
    findCommit(root, 'HEAD'),
    readCurrentBranch(root),
    askGit(root, ['for-each-ref', '--format=%(refname) %(objectname)', 'refs/heads', 'refs/remotes', 'refs/tags']),
  ])
  // The branch name counts too: switching between branches on the same commit changes the refs
  // shown.
  const version = createHash('sha256').update(`${head} ${branch}\n${refs}`).digest('base64url').slice(0, 16)
  const key = `${ownData}\n${isAll}`
  const known = lists.get(key)
  // Removed here and set again below, a used list moves to the end of the map, so the first key is
  // the one unused for longest.
  lists.delete(key)
  // A detached HEAD may be on none of the refs, so it is named as well. Without any commit there
  // are no places, and the list is empty without running git.
  const places = [...(isAll ? ['--branches', '--remotes', '--tags'] : []), ...(head ? ['HEAD'] : [])]
  const read = async () =>
    (places.length > 0 ? await askGit(root, ['rev-list', '--date-order', ...places]) : '').split('\n').filter(Boolean)
  // The promise is stored, not its result, so requests arriving during the walk share it.
  const list = known?.version === version ? known : { version, hashes: read() }
  lists.set(key, list)
  // A failed walk must not be kept, but a newer list under the same key stays. The caller still
  // gets the error from the `await` below.
  list.hashes.catch(() => lists.get(key) === list && lists.delete(key))
  for (const oldest of lists.keys()) if (lists.size > mostLists) lists.delete(oldest)
  return { hashes: await list.hashes, version }
}

function parseRefs(names: string): HistoryRef[] {
  return names
    .split(', ')
    .filter(Boolean)
    .flatMap((text): HistoryRef[] => {
      // `HEAD -> refs/heads/main` gives `main` of kind `head`, `tag: refs/tags/v1` gives the tag
      // `v1`. A detached HEAD stands alone as `HEAD`.
      const [, current, place, name = ''] = /^(HEAD -> )?(?:tag: )?refs\/(heads|remotes|tags)\/(.+)$/.exec(text) ?? []
      if (text === 'HEAD') return [{ name: 'HEAD', kind: 'head' }]
      if (!place || (place === 'remotes' && name.endsWith('/HEAD'))) return []
      return [{ name, kind: current ? 'head' : place === 'tags' ? 'tag' : place === 'remotes' ? 'remote' : 'branch' }]
    })
}

/** In letters. */
const longestMessage = 100_000

export async function readCommit(checkout: Checkout, name: string, signal?: AbortSignal): Promise<CommitDetails> {
  const { root } = checkout
  const hash = await requireCommit(root, name)
  const parent = await findBase(root, `${hash}^1`)
  // Awaited before the diff starts, so a refusal here keeps git from comparing the two trees.
  await refuseEndless(root, parent, hash)
  const [isEnd, text, changes] = await Promise.all([
    isEndOfClone(checkout, hash),
    askGit(root, ['log', '-1', '--format=%ae%x00%B', hash]),
    askGit(root, ['diff', '--raw', '--numstat', '-z', '--find-renames', parent, hash, '--'], { signal }),
  ])
  const [email = '', message = ''] = text.split('\0')
  return { email, message: message.slice(0, longestMessage).trim(), files: parseFiles(changes), ...(isEnd && { isEndOfClone: true }) }
}

/**
 * Git writes all `--raw` entries before the `--numstat` ones: the first create the files, the
 * second fill in their counts by path.
 */
export function parseFiles(output: string): CommitFile[] {
  const files = new Map<string, CommitFile>()
  const words = output.split('\0')
  for (let at = 0; at < words.length - 1; at += 1) {
    const word = words[at]!
    if (word.startsWith(':')) {
      // The fifth field may carry a similarity, as in `R087`; only its letter is kept. Renames and
      // copies are followed by two paths, the old one first.
      const change = word.split(' ')[4]?.[0] ?? 'M'
      const from = 'RC'.includes(change) ? words[(at += 1)] : undefined
      const path = words[(at += 1)]!
      files.set(path, { path, from, change, insertions: 0, deletions: 0, isBinary: false })
    } else {
      // Paths aren't quoted under `-z`, so a tab in one splits it and is joined back below. Binary
      // files have `-` for both counts, which become 0.
      const [insertions, deletions, ...rest] = word.split('\t')
      // A renamed file has no path in its line; its old and its new one follow.
      const path = rest.join('\t') || words[(at += 2)]
      const file = files.get(path ?? '')
      if (file)
        Object.assign(file, { insertions: Number(insertions) || 0, deletions: Number(deletions) || 0, isBinary: insertions === '-' })
    }
  }
  return [...files.values()]
}

type FileRequest = { path: string; from?: string; contextLines: number }

export async function readCommitDiff(checkout: Checkout, name: string, { path, from, contextLines }: FileRequest): Promise<GitDiff> {
  const { root } = checkout
  const hash = await requireCommit(root, name)
  // With the new path alone git would show a renamed file as wholly added.
  const paths = ['--', path, ...(from ? [from] : [])]
  const commits = [await findBase(root, `${hash}^1`), hash]
  const patch = await askPatch(root, ['--full-index', '--find-renames', `--unified=${contextLines}`, ...commits, ...paths])
  return describeDiff(patch, () => readStored(checkout, `${hash}:${path}`))
}

export async function countLooseCommits({ root }: Checkout): Promise<number> {
  // Fails when HEAD is detached. Three commits made there on top of a branch count as 3, and as 0
  // once a tag points to the last.
  const isOnBranch = (await tryAskGit(root, ['symbolic-ref', '--quiet', 'HEAD'])).isFine
  return isOnBranch ? 0 : Number(await askGit(root, ['rev-list', '--count', 'HEAD', '--not', '--branches', '--remotes', '--tags']))
}
