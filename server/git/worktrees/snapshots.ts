/*
 * Records the present files of a checkout, untracked ones included, as a commit under a given ref,
 * while the user's own index, branch and HEAD stay as they are. A temporary index carries the
 * state: git fills it, writes it as a tree, wraps that in a commit and points the ref there. After
 * that, refs under `refs/morvalen/` whose commits are older than 30 days go. Separately, the
 * changes of a linked worktree since its start are summed up.
 */
import { copyFile, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { WorktreeDiffStat, WorktreeSnapshot } from '../../../src/contract/git-worktrees'
import { HttpFailure } from '../../http/failure'
import type { Checkout } from '../checkout'
import { readRangeFiles } from '../history/comparisons'
import { findCommit } from '../repository'
import { askGit, runGit } from '../run/run-git'

const kept = 30 * 24 * 60 * 60 * 1000

/** The hooks of the repository are for the user's own commits. */
const own = {
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: 'core.hooksPath',
  GIT_CONFIG_VALUE_0: '/dev/null',
  GIT_AUTHOR_NAME: 'Morvalen',
  GIT_AUTHOR_EMAIL: 'morvalen@localhost',
  GIT_COMMITTER_NAME: 'Morvalen',
  GIT_COMMITTER_EMAIL: 'morvalen@localhost',
}

/** `start`: where the worktree began, if that is known. */
export async function takeSnapshot({ root, ownData }: Checkout, ref: string, start: string | undefined): Promise<WorktreeSnapshot> {
  const head = await findCommit(root, 'HEAD')
  if (!head) throw new HttpFailure(409, 'The repository has no commit yet.', { code: 'no-commit' })
  await askGit(root, ['check-ref-format', ref])
  const place = await mkdtemp(join(tmpdir(), 'morvalen-index-'))
  try {
    const index = join(place, 'index')
    // Git then knows which files are as they were, and looks only into the others.
    await copyFile(join(ownData, 'index'), index).catch(() => {})
    // The commands below then stage into the copy, so what the user has staged stays untouched.
    const variables = { ...own, GIT_INDEX_FILE: index }
    // `--all` also takes deletions, and `:/` means the top of the repository.
    await runGit(root, ['add', '--all', '--', ':/'], { variables })
    const tree = (await runGit(root, ['write-tree'], { variables })).trim()
    const commit = (await runGit(root, ['commit-tree', '--no-gpg-sign', '-p', head, '-m', 'Snapshot', tree], { variables })).trim()
    // Until a ref names it, nothing reaches the commit, and git may clean it up.
    await runGit(root, ['update-ref', ref, commit], { variables })
    await dropOldSnapshots(root)
    return { head, commit, start: start ?? head }
  } finally {
    await rm(place, { recursive: true, force: true })
  }
}

async function dropOldSnapshots(root: string): Promise<void> {
  const lines = await askGit(root, ['for-each-ref', '--format=%(committerdate:unix) %(refname)', 'refs/morvalen/'])
  // Git gives these dates in seconds, `Date.now()` in milliseconds.
  const oldest = (Date.now() - kept) / 1000
  // Without refs there is one empty line, which would count as the date 0.
  const names = lines
    .split('\n')
    .filter((line) => line && Number(line.split(' ')[0]) < oldest)
    .map((line) => line.slice(line.indexOf(' ') + 1))
  for (const name of names) await runGit(root, ['update-ref', '-d', name], { variables: own })
}

export async function readDiffStat(checkout: Checkout, start: string | undefined): Promise<WorktreeDiffStat> {
  // Only the main checkout has its own data where the shared data is.
  if (checkout.ownData === checkout.sharedData) return null
  const { files } = await readRangeFiles(checkout, [start ?? 'HEAD'])
  const sum = (read: (file: (typeof files)[number]) => number) => files.reduce((total, file) => total + read(file), 0)
  return { files: files.length, insertions: sum((file) => file.insertions), deletions: sum((file) => file.deletions) }
}
