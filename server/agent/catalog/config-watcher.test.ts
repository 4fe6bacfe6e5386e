import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '../../../src/lib/pause'
import type { Kernel } from '../kernel'
import { ConfigWatcher } from './config-watcher'

test('what was written since the first question about a folder is told, also when a later one finds the folder sooner', async () => {
  const root = await mkdtemp(join(tmpdir(), 'morvalen-watcher-'))
  const [project, agents] = [join(root, 'project'), join(root, 'project/.opencode/agents')]
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  const publish = vi.fn()
  const locate = vi.fn((directory: string) => Promise.resolve({ directory, project: { id: 'global', directory } }))
  const watcher = new ConfigWatcher({ onEvict() {}, publish, locate } as unknown as Kernel)
  onTestFinished(async () => {
    await watcher.close()
    vi.unstubAllEnvs()
    await rm(root, { recursive: true })
  })
  await mkdir(project)
  locate.mockImplementationOnce((directory) => pause(1_000).then(() => locate(directory)))
  void watcher.watch(project, Date.now())
  await mkdir(agents, { recursive: true })
  await writeFile(join(agents, 'baker.md'), 'Bake.')
  await pause(100)
  await watcher.watch(project, Date.now())
  await expect.poll(() => publish.mock.calls, { timeout: 5_000 }).toContainEqual(['agent.updated', {}, { directory: project }])
})
