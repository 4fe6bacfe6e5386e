/*
 * Runs the worktree watch against real folders and repositories, because its calls come from the
 * file system and only after a delay. Each test starts the watch with a mock, changes something on
 * the disk and waits until the mock has got the expected paths. Where no call may come, a fixed
 * pause has to pass first.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '../../../src/lib/pause'
import { runTestGit } from '../test-git'
import { createWorktreeWatch } from './watch-worktrees'

test('worktrees are noticed, also in a repository that has taken the place of another one', async () => {
  const root = mkdtempSync(join(tmpdir(), 'morvalen-watch-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const data = join(root, '.git')
  const told = vi.fn()
  const watch = createWorktreeWatch(told)
  for (const _repository of ['first', 'second']) {
    mkdirSync(data)
    watch(data, () => root)
    mkdirSync(join(data, 'worktrees'))
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith(root), 10_000)
    rmSync(data, { recursive: true })
    // The watcher is told of that, too.
    await pause(600)
    // Otherwise the second round would pass on the calls of the first.
    told.mockClear()
  }
})

test('another branch is noticed in each checkout, and a commit isn’t', async () => {
  // Paths are compared as strings, and git stores resolved ones, while the temporary folder may
  // lie behind a link.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-watch-')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Test', '-c', 'user.email=test@example.org', ...args)
  git('init', '--initial-branch=main')
  git('commit', '--allow-empty', '--message=First')
  git('worktree', 'add', 'other')
  const told = vi.fn()
  createWorktreeWatch(told)(join(root, '.git'), () => root)
  git('commit', '--allow-empty', '--message=Second')
  // Twice the 300 ms for which the watch collects changes, so a call for the commit would have
  // come by now.
  await pause(600)
  expect(told).not.toHaveBeenCalled()
  git('switch', '--create=next')
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith(root), 10_000)
  git('-C', 'other', 'switch', '--create=third')
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith(root, join(root, 'other')), 10_000)
})
