/*
 * Builds real git repositories in a temporary folder and has copySubmodules copy a project's
 * submodules once SpaceRepository has taken in the project itself. The submodules differ in their
 * state on the disk, and one holds another, so the recursion runs too. The files are compared
 * after git has written them out from the copied git folders.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { copySubmodules } from './copy-submodules'
import { SpaceRepository, startRef } from './space-repository'

function makeRepository(folder: string, text: string): void {
  mkdirSync(folder, { recursive: true })
  runTestGit(folder, 'init', '--quiet', '--initial-branch=main')
  writeFileSync(join(folder, 'file'), text)
  commitAll(folder)
}

function commitAll(folder: string): void {
  runTestGit(folder, 'add', '--all')
  runTestGit(folder, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', 'commit', '--quiet', '--message', 'A')
}

// Both runs end with lib/file edited on the disk. The first expects that text, the second the
// commit that the project names, although lib has a later one by then.
test.each([
  ['uncommitted', 'edited'],
  ['clean', 'wanted'],
] as const)('what is on the disk of a project’s submodules comes along, %s', async (start, text) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-submodules-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const root = join(folder, 'project')
  makeRepository(join(folder, 'private'), 'of nobody else')
  for (const name of ['behind', 'lib', 'missing', 'linked', 'led']) makeRepository(join(root, name), 'wanted')
  makeRepository(join(root, 'lib', 'deep'), 'deep')
  commitAll(join(root, 'lib'))
  makeRepository(root, 'top')
  // No repository here has this commit, so the copy falls back to the HEAD of behind, which holds
  // "wanted". Another add would put that HEAD back into the index.
  runTestGit(root, 'update-index', '--cacheinfo', `160000,${'1'.repeat(40)},behind`)
  runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', 'commit', '--quiet', '--message', 'B')
  // Later than what the project wants of it.
  writeFileSync(join(root, 'lib', 'file'), 'later')
  if (start === 'clean') commitAll(join(root, 'lib'))
  writeFileSync(join(root, 'lib', 'file'), 'edited')
  for (const name of ['missing', 'linked', 'led']) rmSync(join(root, name), { recursive: true })
  for (const name of ['missing', 'led']) mkdirSync(join(root, name))
  symlinkSync(join(folder, 'private'), join(root, 'linked'))
  // Like the link above, this leads to a git folder outside the project, so findSubmodule answers
  // null for both.
  writeFileSync(join(root, 'led', '.git'), `gitdir: ${join(folder, 'private', '.git')}\n`)

  const project = await requireCheckout(root)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const commit = await repository.create(project, start)
  const copy = join(folder, 'copy')
  expect(await copySubmodules({ project, repository, commit, start, signal: new AbortController().signal }, copy)).toEqual([
    'behind',
    'lib',
    'lib/deep',
  ])
  // The copies have git folders but no files of their own yet.
  for (const name of ['behind', 'lib', 'lib/deep']) runTestGit(join(copy, name), 'read-tree', '--reset', '-u', startRef)
  expect(['lib/file', 'lib/deep/file', 'behind/file'].map((name) => readFileSync(join(copy, name), 'utf8'))).toEqual([
    text,
    'deep',
    'wanted',
  ])
})
