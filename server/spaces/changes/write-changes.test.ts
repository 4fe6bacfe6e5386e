/*
 * Tries writing a space's changes into a project, and taking them back, on real git repositories
 * in temporary folders. Before each test a project is committed, a space begun from it and an
 * agent's work fetched into the space's repository, so that `writing` stands prepared while the
 * project still has its old files. The first three tests carry it out in full, in part or with a
 * failure; the rest use `SpaceRepository` alone.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { exchangeFiles } from './exchange-files'
import { SpaceRepository } from './space-repository'
import { prepareWriting, readProgress, takeBack, write, type Writing } from './write-changes'

let root: string
let writing: Writing

const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args)
const put = (name: string, text: string) => {
  mkdirSync(join(root, name, '..'), { recursive: true })
  writeFileSync(join(root, name), text)
}
/**
 * `before` and `after` follow this order, one entry per name. These nine are also just the paths
 * that the changes touch.
 */
const names = ['.gitattributes', 'edited', 'gone/deep', 'was-file', 'was-file/now', 'was-folder', 'was-folder/a', 'link', 'program']
const describeFile = (name: string) => {
  // Below a file there is nothing either.
  const isThere = statSync(dirname(join(root, name)), { throwIfNoEntry: false })?.isDirectory()
  const stats = isThere && lstatSync(join(root, name), { throwIfNoEntry: false })
  if (!stats) return null
  if (stats.isDirectory()) return 'folder'
  return stats.isSymbolicLink()
    ? `-> ${readlinkSync(join(root, name))}`
    : `${stats.mode & 0o100 ? 'runs ' : ''}${readFileSync(join(root, name), 'utf8')}`
}
const readAll = () => names.map(describeFile)
let before: ReturnType<typeof readAll>
/**
 * `program` changes only its mode, yet it is written anew and so gets the line ends of the new
 * .gitattributes, which hold for that file itself as well.
 */
const after = ['* text=auto eol=crlf\r\n', 'new\r\n', null, 'folder', 'now\r\n', 'file\r\n', null, '-> program', 'runs same\r\n']

beforeEach(async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-writing-')))
  root = join(folder, 'project')
  runTestGit(folder, 'init', '--quiet', '--initial-branch=main', 'project')
  put('edited', 'old\n')
  put('gone/deep', 'deep\n')
  put('was-file', 'file\n')
  put('was-folder/a', 'a\n')
  put('program', 'same\n')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'First')
  before = readAll()
  const project = await requireCheckout(root)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const start = await repository.create(project, 'clean')
  // What an agent did.
  git('switch', '--quiet', '--create', 'done')
  // These go first, as `put` can make neither a folder where a file is nor a file where a folder
  // is.
  for (const name of ['gone', 'was-file', 'was-folder']) rmSync(join(root, name), { recursive: true })
  put('edited', 'new\n')
  put('was-file/now', 'now\n')
  put('was-folder', 'file\n')
  symlinkSync('program', join(root, 'link'))
  chmodSync(join(root, 'program'), 0o755)
  put('.gitattributes', '* text=auto eol=crlf\n')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'Done')
  // Brings the commit to where `compare` and the checkout look for it, before its branch goes.
  // After that the id in `done` is enough.
  runTestGit(join(folder, 'repository'), 'fetch', '--quiet', root, 'done')
  const done = git('rev-parse', 'HEAD').trim()
  git('switch', '--quiet', 'main')
  git('branch', '--quiet', '-D', 'done')
  expect(readAll()).toEqual(before)
  writing = await prepareWriting(project, repository, { from: start, to: done, folder: join(folder, 'written') })
  // Vitest runs a function returned here after the test.
  return () => rmSync(folder, { recursive: true, force: true })
})

test('all is written as git would, with line ends that the changes ask for, and comes back to the letter', async () => {
  await write(writing)
  expect(readAll()).toEqual(after)
  // Only `gone/deep` is among the paths, but the folder that it leaves empty has to go too.
  expect([existsSync(join(root, 'gone')), await readProgress(writing)]).toEqual([false, 'all'])
  writeFileSync(join(root, 'edited'), 'edited since')
  await expect(takeBack(writing)).rejects.toThrow('you have changed edited since')
  // One edited file holds back all of them: this one still has its new text.
  expect(describeFile('was-folder')).toBe('file\r\n')
  writeFileSync(join(root, 'edited'), 'new\r\n')
  await takeBack(writing)
  expect([readAll(), git('status', '--short'), await readProgress(writing)]).toEqual([before, '', 'none'])
})

test('a writing that ended halfway can be taken back', async () => {
  // Five of the nine paths, so `program` and `was-file` are still old and neither side matches in
  // full.
  const some = writing.paths.filter((path) => /^(edited|gone|link|was-folder)/.test(path))
  await exchangeFiles(root, { paths: some, from: join(writing.folder, 'old'), to: join(writing.folder, 'new') })
  expect([describeFile('edited'), describeFile('was-file'), await readProgress(writing)]).toEqual(['new\r\n', 'file\n', 'some'])
  await takeBack(writing)
  expect(readAll()).toEqual(before)
})

test('a failure halfway leaves the project as it was, and nothing is written through a link', async () => {
  const elsewhere = join(root, '..', 'elsewhere')
  mkdirSync(elsewhere)
  // Done after `writing` was prepared, so the check made there has not seen the link. Through it,
  // `was-file/now` would end up in `elsewhere`.
  rmSync(join(root, 'was-file'))
  symlinkSync(elsewhere, join(root, 'was-file'))
  await expect(write(writing)).rejects.toThrow('Nothing was written')
  expect([existsSync(join(elsewhere, 'now')), describeFile('edited'), describeFile('was-folder/a'), describeFile('gone/deep')]).toEqual([
    false,
    'old\n',
    'a\n',
    'deep\n',
  ])
})

const otherDisk = '/dev/shm'
/**
 * Differing device numbers tell two file systems apart. Git can't make hard links between them, as
 * it otherwise does when it clones from a folder.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev

test.skipIf(!hasOtherDisk)('a project may lie on another disk than what is kept of it', async () => {
  const folder = mkdtempSync(join(otherDisk, 'morvalen-'))
  const repository = new SpaceRepository(join(folder, 'repository'))
  expect(await repository.create(await requireCheckout(root), 'clean')).toBe(git('rev-parse', 'HEAD').trim())
  rmSync(folder, { recursive: true })
})

test('what is not committed is taken along without starting a program that the repository names', async () => {
  const started = join(root, '..', 'started')
  writeFileSync(join(root, '.git/hooks/post-index-change'), `#!/bin/sh\ntouch ${started}\n`, { mode: 0o755 })
  // The filter passes the text on unchanged, so only the file `started` can tell whether it ran.
  git('config', 'filter.trap.clean', `touch ${started}; cat`)
  put('.gitattributes', '* filter=trap\n')
  put('edited', 'not committed\n')
  const repository = new SpaceRepository(join(root, '..', 'uncommitted'))
  const start = await repository.create(await requireCheckout(root), 'uncommitted')
  expect([runTestGit(repository.folder, 'show', `${start}:edited`), existsSync(started)]).toEqual(['not committed\n', false])
})

test('folders that hold each other are refused before git runs out of memory', async () => {
  const folder = join(root, '..', 'repository')
  const make = (lines: string[]) =>
    execFileSync('git', ['mktree'], { cwd: folder, input: `${lines.join('\n')}\n`, encoding: 'utf8' }).trim()
  const file = execFileSync('git', ['hash-object', '-w', '--stdin'], { cwd: folder, input: 'x', encoding: 'utf8' }).trim()
  let tree = make([`100644 blob ${file}\tfile`])
  // Ten levels of ten entries make 10 ** 10 paths out of eleven trees and one blob. Each path has
  // 10 * 102 + 4 = 1024 letters, so the limit of 2 ** 26 is passed after about 65,500 of them.
  for (let level = 0; level < 10; level += 1)
    tree = make(Array.from({ length: 10 }, (_, index) => `040000 tree ${tree}\t${index}${'n'.repeat(100)}`))
  const repository = new SpaceRepository(folder)
  const pack = execFileSync('git', ['pack-objects', '--revs', '--stdout', '-q'], {
    cwd: folder,
    input: `${await repository.commit(tree, [], 'Bomb')}\n`,
  })
  // Each tree is valid by itself, so `index-pack` lets the pack through. The refusal comes before
  // the comparison with the start, so `HEAD` is not read here.
  const taken = repository.takeIn(await repository.commit(tree, [], 'Bomb'), pack, 'HEAD')
  await expect(taken).rejects.toThrow('more files than can be brought over')
})
