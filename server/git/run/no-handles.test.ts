import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { readStored } from '../changes/file-versions'
import { askGit } from './run-git'

vi.mock('node:child_process', async (original) => {
  const { EventEmitter } = await import('node:events')
  /** What Node.js gives a process that has too many files open: a child without pipes, and the reason a moment later. */
  const failToStart = () => {
    const child = new EventEmitter()
    process.nextTick(() => child.emit('error', new Error('spawn EMFILE')))
    return child
  }
  return { ...(await original<object>()), spawn: failToStart, fork: failToStart }
})

test('a server with too many files open refuses questions to git, and goes on', async () => {
  const root = tmpdir()
  await expect(readStored({ root, ownData: root, sharedData: root }, 'HEAD:file')).rejects.toThrow('too many files open')
  await expect(askGit(root, ['rev-parse', 'HEAD'])).rejects.toThrow('Git failed')
})
