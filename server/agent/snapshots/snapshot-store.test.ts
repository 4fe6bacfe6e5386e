/*
 * Runs the snapshot store against real folders and the real git. Before each test a new temporary
 * root gets a project folder and a store whose own directory lies inside that project, so
 * snapshots have to leave it out. The tests take snapshots, change files on disk in between, and
 * then compare, restore or check what was left alone.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SnapshotStore } from './snapshot-store'

let root = ''
let project = ''
let store: SnapshotStore

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'mv-snapshots-'))
  project = join(root, 'project')
  await mkdir(project)
  store = new SnapshotStore(join(project, 'agent data'))
})
afterEach(() => rm(root, { recursive: true, force: true, maxRetries: 5 }))

const write = async (file: string, content: string) => {
  await mkdir(join(project, file, '..'), { recursive: true })
  await writeFile(join(project, file), content)
}
const read = (file: string) => readFile(join(project, file), 'utf8')

test('puts changed, new and deleted files back and leaves all others alone', async () => {
  // The carriage return must survive the way into the store and back, so line endings may not be
  // converted.
  await write('kept.txt', 'old\r\n')
  await write('gone.txt', 'still here\n')
  await write('mine.txt', 'one\n')
  const before = await store.take(project)
  await write('kept.txt', 'new\n')
  await write('deep/er/added.txt', 'added\n')
  await rm(join(project, 'gone.txt'))
  const after = await store.take(project)

  const files = await store.changedFiles(project, before!, after!)
  expect(files.toSorted()).toEqual(['deep/er/added.txt', 'gone.txt', 'kept.txt'])
  const diff = await store.diff(project, before!, after!, files)
  expect(diff.map(({ file, status, additions, deletions }) => [file, status, additions, deletions])).toEqual([
    ['deep/er/added.txt', 'added', 1, 0],
    ['gone.txt', 'deleted', 0, 1],
    ['kept.txt', 'modified', 1, 1],
  ])
  expect(diff[0]?.patch).toBe('--- /dev/null\n+++ b/deep/er/added.txt\n@@ -0,0 +1 @@\n+added\n')

  // Edited after the second snapshot and not among `files`, so restoring must leave it as it is.
  await write('mine.txt', 'edited meanwhile\n')
  await store.restore(project, before!, files)
  expect(await read('kept.txt')).toBe('old\r\n')
  expect(await read('gone.txt')).toBe('still here\n')
  // added.txt is not in the first snapshot and is deleted; `deep/er` and then `deep` are empty
  // after that and go with it.
  expect(existsSync(join(project, 'deep'))).toBe(false)
  expect(await read('mine.txt')).toBe('edited meanwhile\n')
})

test('a repository in the folder is honoured and never touched', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', project, '-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { encoding: 'utf8' })
  await write('.gitignore', 'secret.txt\n')
  await write('a.txt', 'a\n')
  await write('secret.txt', 'one')
  await mkdir(join(project, 'empty-repository'))
  git('init', '--quiet')
  // Git cannot add a repository that has no commit. The snapshot must come about all the same.
  execFileSync('git', ['-C', join(project, 'empty-repository'), 'init', '--quiet'])
  git('add', 'a.txt')
  const before = await store.take(project)
  await write('a.txt', 'b\n')
  await write('secret.txt', 'two')
  const after = await store.take(project)
  expect(await store.changedFiles(project, before!, after!)).toEqual(['a.txt'])
  // A: still staged in the project's own index; M: changed since then. Had a snapshot been taken
  // with that index, the M would be gone.
  expect(git('status', '--porcelain')).toBe('AM a.txt\n?? .gitignore\n?? "agent data/"\n?? empty-repository/\n')
})

test('a folder is worked in without snapshots where they can’t be kept', async () => {
  await write('a-file', '')
  // No directory can be made below a plain file, so preparing the store fails and both calls turn
  // that into null.
  const unusable = new SnapshotStore(join(project, 'a-file'))
  expect([await unusable.takeQuickly(project), await unusable.take(project)]).toEqual([null, null])
})

// One path leaves the project through `..`, the other through a link to its parent. Neither is in
// the snapshot, so without a refusal the file outside would be deleted.
test.each(['../outside.txt', 'link/outside.txt'])('refuses to change %s', async (file) => {
  await writeFile(join(root, 'outside.txt'), 'outside')
  await symlink(root, join(project, 'link'))
  const snapshot = await store.take(project)
  await expect(store.restore(project, snapshot!, [file])).rejects.toThrow()
  expect(await readFile(join(root, 'outside.txt'), 'utf8')).toBe('outside')
})
