/*
 * Plays a space's life on real git repositories in a temporary folder, to see which changes the
 * project is given. Uncommitted work becomes the start, then some of it is thrown away and an
 * agent changes other files. Each round of `bringOver` commits, fetches and compares, and hands on
 * the tree it kept as the next round's `last`.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { SpaceRepository } from './space-repository'

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-states-')))
const root = join(folder, 'project')
const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args)
const put = (name: string, text: string) => writeFileSync(join(root, name), text)
const remove = (name: string) => rmSync(join(root, name))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('the project keeps what its user had not committed and somebody threw away in the space', async () => {
  runTestGit(folder, 'init', '--quiet', '--initial-branch=main', 'project')
  for (const name of ['edited', 'deleted', 'committed', 'before']) put(name, name)
  git('add', '--all')
  git('commit', '--quiet', '--message=First')
  put('edited', 'mine')
  remove('deleted')
  renameSync(join(root, 'before'), join(root, 'renamed'))
  for (const name of ['new', 'was-file']) put(name, `my ${name}`)
  // These 300 letters stay the same while the line above them changes, so the file stays over the
  // 75% likeness that counts as a move.
  const lines = 'A line of mine\n'.repeat(20)
  put('moved', `from here\n${lines}`)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const start = await repository.create(await requireCheckout(root), 'uncommitted')

  // Thrown away.
  put('edited', 'edited')
  put('deleted', 'deleted')
  remove('new')
  renameSync(join(root, 'renamed'), join(root, 'before'))
  // The work of an agent.
  remove('committed')
  // Its absence looks like a discard too, but `was-file/now` needs the place, so the old file
  // can't stay.
  remove('was-file')
  for (const name of ['folder', 'was-file']) mkdirSync(join(root, name))
  remove('moved')
  put('folder/moved', `from there\n${lines}`)
  put('was-file/now', 'now')
  const bringOver = async (last: string) => {
    git('add', '--all')
    git('commit', '--quiet', '--message=Space')
    // HEAD of the repository stays at the first commit, which discards are told by.
    runTestGit(repository.folder, 'fetch', '--quiet', root, 'main')
    const next = await repository.readTree('FETCH_HEAD')
    const kept = await repository.withoutDiscards(start, { last, next })
    const changes = await repository.compare(start, kept)
    return { kept, changes: changes.map(({ status, path }) => `${status} ${path}`) }
  }
  const first = await bringOver(start)
  expect(first.changes).toEqual(['D committed', 'A folder/moved', 'D moved', 'D was-file', 'A was-file/now'])
  // However often it is written anew, its former place stays empty.
  let { kept } = first
  for (const text of ['Written anew', 'Once more']) {
    put('folder/moved', text)
    // `kept` already lacks `moved`, so its absence is nothing new and no discard, though git sees
    // no move any more.
    const next = await bringOver(kept)
    expect(next.changes).toEqual(first.changes)
    kept = next.kept
  }
  remove('folder/moved')
  // A file that came in the space is gone again, so `moved` counts as thrown away and comes back.
  expect((await bringOver(kept)).changes).toEqual(['D committed', 'D was-file', 'A was-file/now'])
})
