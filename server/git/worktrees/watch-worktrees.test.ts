import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '../../../src/lib/pause'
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
    told.mockClear()
  }
})
