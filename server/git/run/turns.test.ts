import { execFile } from 'node:child_process'
import { mkdtemp, open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { askGit } from './run-git'

const run = promisify(execFile)

async function createRepository(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-turns-'))
  await run('git', ['init', folder])
  return folder
}

test.skipIf(process.platform === 'win32')(
  'a repository that never answers keeps no other one waiting for good',
  async () => {
    const [silent, other] = await Promise.all([createRepository(), createRepository()])
    const pipe = join(silent, '.git', 'info', 'exclude')
    await rm(pipe, { force: true })
    await run('mkfifo', [pipe])
    // Git waits for somebody to write.
    const asked = Array.from({ length: 20 }, () => askGit(silent, ['status']))
    let hasAnswered = false
    void Promise.allSettled(asked).then(() => (hasAnswered = true))
    expect(await askGit(other, ['status'])).toContain('No commits yet')
    // Who has little time, like the file tree, gets it back.
    await expect(askGit(silent, ['ls-files'], { signal: AbortSignal.timeout(300) })).rejects.toThrow(/timeout/)
    expect(hasAnswered).toBe(false)

    const writer = await open(pipe, 'r+')
    await rm(pipe)
    await writer.close()
    await Promise.all(asked)
    await Promise.all([silent, other].map((folder) => rm(folder, { recursive: true, force: true })))
  },
  30_000,
)
