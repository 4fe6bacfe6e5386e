/*
 * Replaces the server call with one that fails for any request naming a space's folder, and checks
 * that the other folders still get their answers.
 */
import { expect, test, vi } from 'vitest'
import { readRepository } from './read-repository'

/**
 * Hoisted because vi.mock runs before the imports and needs this mock by then.
 */
const { callServer } = vi.hoisted(() => ({ callServer: vi.fn() }))
vi.mock('../../runtime/call-server', () => ({ callServer }))

test('a space that has stopped keeps nobody from knowing the repositories of this machine', async () => {
  callServer.mockImplementation(async (_path: string, _schema: unknown, { body: { directories } }: { body: { directories: string[] } }) => {
    if (directories.some((directory) => directory.startsWith('/spaces/'))) throw new Error('This space is stopped.')
    return { projects: directories.map((directory) => ({ directory })) }
  })
  const readings = await Promise.allSettled(['/spaces/s-abcdefghijkl', '/home/ada/harbor', '/home/ada/pier'].map(readRepository))
  expect(readings.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled'])
  // One request for the space, one for both home folders.
  expect(callServer).toHaveBeenCalledTimes(2)
})
