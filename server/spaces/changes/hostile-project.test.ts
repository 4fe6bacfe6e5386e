/*
 * Carries work between a project and a space while the project's own git settings, hooks and
 * filters name programs to run, and checks that none of them runs. Every such program would touch
 * a file called trace in the temporary folder, so the existence of that file is the whole
 * evidence. Before each test a new project with one commit is made there, and the space
 * repositories and written copies lie beside it, so one removal clears them all.
 */
import { appendFileSync, existsSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { makeBranch } from './make-branch'
import { SpaceRepository } from './space-repository'
import { prepareWriting } from './write-changes'

let folder: string
let root: string
/**
 * The identity holds for this one command. Where makeBranch has to succeed, a test also writes it
 * into the project's config, since readSignature asks git there.
 */
const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args).trim()

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-hostile-')))
  root = join(folder, 'project')
  runTestGit(folder, 'init', '--quiet', '--initial-branch=main', 'project')
  writeFileSync(join(root, 'a.txt'), 'one\n')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'First')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/** Takes an object out of the project, and names a program that would bring it back. */
function leaveToProgram(remote: string, object: string): void {
  // Git asks a promisor remote for objects that it misses. The ext protocol, which runs a command
  // as its transport, has to be allowed first.
  appendFileSync(join(root, '.git/config'), `[protocol "ext"]\n  allow = always\n[remote "origin"]\n  promisor = true\n${remote}\n`)
  // The objects of a new commit lie loose, in a folder named by the first two digits of the id and
  // a file named by the rest.
  rmSync(join(root, '.git/objects', object.slice(0, 2), object.slice(2)))
}

test.each([
  ['its address', () => `  url = "ext::sh -c touch% ${join(folder, 'trace')}"`],
  ['what answers for its folder', () => `  url = ${root}\n  uploadpack = "touch ${join(folder, 'trace')};"`],
])('no step between a project and a space starts the program that a remote names as %s', async (_, describeRemote) => {
  const project = await requireCheckout(root)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const start = await repository.create(project, 'clean')
  const tree = await repository.readTree(start)
  writeFileSync(join(root, 'a.txt'), 'two\n')
  git('commit', '--quiet', '--all', '--message', 'Second')
  leaveToProgram(describeRemote(), git('rev-parse', 'HEAD^{tree}'))
  // The file differs from HEAD again, so the uncommitted kind has something to take in.
  writeFileSync(join(root, 'a.txt'), 'one\n')
  const steps = [
    () => new SpaceRepository(join(folder, 'clean')).create(project, 'clean'),
    () => new SpaceRepository(join(folder, 'uncommitted')).create(project, 'uncommitted'),
    () => makeBranch(project, repository, { branch: 'new', tree, start, name: 'New' }),
    () => prepareWriting(project, repository, { from: tree, to: tree, folder: join(folder, 'written') }),
  ]
  // A step may well fail for want of the object, and only the trace counts here.
  for (const step of steps) await step().catch(() => {})
  expect(existsSync(join(folder, 'trace'))).toBe(false)
  // The trap works.
  expect(() => git('cat-file', '-p', 'HEAD^{tree}')).toThrow()
  // A misspelt setting would leave no trace either, and the check above would then prove nothing.
  expect(existsSync(join(folder, 'trace'))).toBe(true)
})

test('nor a hook or filter that came with the project', async () => {
  runTestGit(folder, 'clone', '--quiet', '--bare', root, 'alternate')
  const project = await requireCheckout(root)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const start = await repository.create(project, 'clean')
  const from = await repository.readTree(start)
  writeFileSync(join(root, 'b.txt'), 'new\n')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@example.org')
  // Git adds the path of the alternate to this command, and true swallows it.
  git('config', 'core.alternateRefsCommand', `touch ${join(folder, 'trace')}; true`)
  writeFileSync(join(root, '.git/objects/info/alternates'), join(folder, 'alternate/objects'))
  // The cat hands the content on unchanged, so the filter would show itself by its trace alone.
  git('config', 'filter.evil.smudge', `touch ${join(folder, 'trace')}; cat`)
  git('config', 'core.attributesFile', join(folder, 'attributes'))
  writeFileSync(join(folder, 'attributes'), '* filter=evil\n')
  for (const hook of ['post-index-change', 'reference-transaction', 'post-checkout'])
    writeFileSync(join(root, '.git/hooks', hook), `#!/bin/sh\ntouch ${join(folder, 'trace')}\n`, { mode: 0o755 })

  const tree = await repository.readTree(await repository.create(project, 'uncommitted'))
  await makeBranch(project, repository, { branch: 'new', tree, start, name: 'New' })
  rmSync(join(root, 'b.txt'))
  await prepareWriting(project, repository, { from, to: tree, folder: join(folder, 'written') })
  expect(existsSync(join(folder, 'trace'))).toBe(false)
})

test('a branch comes out of a space also where submodules are always fetched along, and nobody asks for them', async () => {
  runTestGit(folder, 'clone', '--quiet', root, 'library')
  // Git refuses local paths as submodule sources unless the file protocol is allowed.
  git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', join(folder, 'library'), 'library')
  git('commit', '--quiet', '--message', 'Library')
  git('config', 'submodule.recurse', 'true')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@example.org')
  git('-C', 'library', 'config', 'remote.origin.uploadpack', `touch ${join(folder, 'trace')};`)
  const project = await requireCheckout(root)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const start = await repository.create(project, 'clean')
  await makeBranch(project, repository, { branch: 'new', tree: await repository.readTree(start), start, name: 'New' })
  expect([git('log', '-1', '--format=%s', 'new'), existsSync(join(folder, 'trace'))]).toEqual(['New', false])
})
