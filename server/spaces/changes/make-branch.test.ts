/*
 * Checks that the note about a stranger's work passes from the branch a space began on to the
 * branch made of that space. It does so for a space begun from the commit and for one begun with
 * uncommitted files, which reach the note by different ways in makeBranch.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { findStrangeWork, noteStrangeWork } from '../../git/branches/strange-work'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { makeBranch } from './make-branch'
import { SpaceRepository } from './space-repository'

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-branch-')))
const root = join(folder, 'project')
const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args)
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a branch made of a space that began with a stranger’s work stays a stranger’s', async () => {
  runTestGit(folder, 'init', '--initial-branch=main', 'project')
  // makeBranch runs git by itself and sees only what the config says.
  for (const [name, value] of Object.entries({ 'user.name': 'Ada', 'user.email': 'ada@example.org' })) git('config', name, value)
  git('commit', '--allow-empty', '--message=First')
  git('switch', '--create=pr-12')
  git('commit', '--allow-empty', '--message=Of a stranger')
  await noteStrangeWork(root, 'pr-12', { source: 'refs/remotes/pr-ben/main' })
  // This stays uncommitted, so the second kind begins with a commit that the project lacks, and
  // the note is found through its parent.
  writeFileSync(join(root, 'lamp.txt'), 'bright')
  const project = await requireCheckout(root)
  for (const kind of ['clean', 'uncommitted'] as const) {
    const repository = new SpaceRepository(join(folder, kind))
    const start = await repository.create(project, kind)
    await makeBranch(project, repository, { branch: kind, tree: await repository.readTree('HEAD'), start, name: 'Lamp' })
    expect(await findStrangeWork(root, kind)).toEqual({ source: 'refs/remotes/pr-ben/main' })
  }
})
