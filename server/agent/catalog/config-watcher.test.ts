import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '../../../src/lib/pause'
import type { Kernel } from '../kernel'
import { changeWithGit } from '../tools/files/git'
import { ConfigWatcher } from './config-watcher'

async function openWatcher() {
  const root = await mkdtemp(join(tmpdir(), 'morvalen-watcher-'))
  const project = join(root, 'project')
  await mkdir(project)
  // Keeps the configuration of the machine that runs the tests out of them.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  const publish = vi.fn()
  const locate = vi.fn((directory: string) => Promise.resolve({ directory, project: { id: 'global', directory } }))
  // Holds the listener that the watcher enters in its constructor, so that a test can play the
  // kernel's part and evict the folder.
  let evict = (_: string) => {}
  const onEvict = (listener: typeof evict) => void (evict = listener)
  const watcher = new ConfigWatcher({ onEvict, publish, locate } as unknown as Kernel)
  // The watcher is closed before its folder is removed, so the removal is not seen as a change.
  onTestFinished(async () => {
    await watcher.close()
    vi.unstubAllEnvs()
    await rm(root, { recursive: true })
  })
  return { project, publish, locate, watcher, evict: () => evict(project) }
}

test('what was written since the first question about a folder is told, also when a later one finds the folder sooner', async () => {
  const { project, publish, locate, watcher } = await openWatcher()
  const agents = join(project, '.opencode/agents')
  // Only the first search for the folder takes a second, so the second `watch` overtakes the
  // first.
  locate.mockImplementationOnce((directory) => pause(1_000).then(() => locate(directory)))
  void watcher.watch(project, Date.now())
  await mkdir(agents, { recursive: true })
  await writeFile(join(agents, 'baker.md'), 'Bake.')
  // Puts the second call clearly later than the file. By its own start time the file would be old;
  // the event comes only because the time of the first call is kept.
  await pause(100)
  await watcher.watch(project, Date.now())
  await expect.poll(() => publish.mock.calls, { timeout: 15_000 }).toContainEqual(['agent.updated', {}, { directory: project }])
})

test('a folder that has got a repository since tells of its branches, also when it was still being looked at before', async () => {
  const { project, publish, watcher, evict } = await openWatcher()
  const first = watcher.watch(project, Date.now())
  // Comes while the first call is still waiting, which must then give up. Otherwise the folder
  // would stay watched without a HEAD file, and the second call would change nothing.
  evict()
  await first
  await changeWithGit(project, ['init', '--quiet', '--initial-branch=main'])
  await watcher.watch(project, Date.now())
  // Rewrites HEAD directly, which needs no commit.
  await changeWithGit(project, ['symbolic-ref', 'HEAD', 'refs/heads/work'])
  await expect
    .poll(() => publish.mock.calls, { timeout: 15_000 })
    .toContainEqual(['vcs.branch.updated', { branch: 'work' }, { directory: project }])
})
