import { afterEach, expect, test, vi } from 'vitest'
import { createGitCommit } from '../api/changes-api'
import { fetchBranches } from './git-state'
import { useGitStore } from './git-store'

afterEach(() => vi.unstubAllGlobals())

test('branches that are being read while a commit ends are read once more', async () => {
  const answers: (() => void)[] = []
  vi.stubGlobal('fetch', async (input: string) => {
    const { pathname } = new URL(input, 'http://server.test')
    if (pathname.endsWith('/commit')) return Response.json({ branch: 'main', commit: 'new' })
    if (!pathname.endsWith('/branches')) return new Promise(() => {})
    await new Promise<void>((resolve) => answers.push(resolve))
    return Response.json({ all: ['main'], current: 'main', branches: {}, defaultBranches: {} })
  })
  const reading = fetchBranches('/project')
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  await createGitCommit('/project', { message: 'New', files: [], stage: false })
  answers[0]!()
  await reading
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!()
  await vi.waitFor(() => expect(useGitStore.getState().directories.get('/project')?.branches?.all).toEqual(['main']))
})
