/*
 * Commits files and links into a temporary project and checks which of them findRisky names, and
 * that near matches stay out.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { findRisky } from './risky-changes'
import { SpaceRepository } from './space-repository'

test('names what would start by itself, and links that lead out of the project', async () => {
  const root = mkdtempSync(join(tmpdir(), 'morvalen-risky-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args)
  git('init', '--quiet')
  git('config', 'core.hooksPath', '.githooks')
  git('commit', '--quiet', '--allow-empty', '--message', 'First')
  const started = ['.OpenCode/plugin/a.ts', '.githooks/pre-commit', 'web/opencode.json']
  for (const file of [...started, 'opencode.md', 'web/githooks']) {
    mkdirSync(join(root, dirname(file)), { recursive: true })
    writeFileSync(join(root, file), 'x')
  }
  // Targets count from the folder of the link: web/up ends at opencode.md inside the project,
  // web/out at ../elsewhere outside. For way, web/top leads to the root, so the ".." after it
  // leaves the project. The line break in odd shows that targets are not read line by line.
  const links = {
    inside: 'web/githooks',
    'web/up': '../opencode.md',
    'web/out': '../../elsewhere',
    full: '/etc/passwd',
    hooks: '.git/hooks',
    odd: 'two\nlines',
    'web/top': '..',
    way: 'web/top/../elsewhere',
    git: 'web/top/.git/hooks',
  }
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(root, name))
  git('add', '--all')
  git('commit', '--quiet', '--message', 'Second')
  // The project's own .git serves as the space's repository, so nothing has to be carried over.
  const repository = new SpaceRepository(join(root, '.git'))
  const found = await findRisky(await requireCheckout(root), repository, await repository.compare('HEAD~', 'HEAD'))
  expect(found).toEqual({ startedByItself: started, outerLinks: ['full', 'git', 'hooks', 'way', 'web/out'] })
})
