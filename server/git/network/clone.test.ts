import { chmodSync, existsSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NetworkOperation } from '../../../src/contract/git-network'
import type { TestRoom } from '../../files/test-room'
import { serveGitRoom } from '../test-repositories'
import { takeBackHalf } from './clone'
import { NetworkOperations } from './network-operations'

let room: TestRoom

beforeEach(async () => {
  room = await serveGitRoom()
  room.put({ 'project/a.txt': 'one\n', 'git.config': `[url "${room.disk}/"]\n  insteadOf = https://code.example/\n` })
  for (const args of [['init'], ['add', '.'], ['commit', '--message=First']]) room.git(room.project, ...args)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
})

const base = '/api/git/network-operations'
const plan = (remoteUrl: string, destinationPath: string, more = {}) => {
  const target = { operation: 'clone', remoteUrl, destinationPath, transportMode: 'system', unverifiedConfirmed: true, ...more }
  return room.call<NetworkOperation>('POST', base, {}, target)
}
const act = async (action: string, { body }: { body: NetworkOperation }) => {
  return (await room.call<NetworkOperation>('POST', `${base}/${body.operationId}/${action}`)).body
}

test('a plan changes nothing; executed twice it clones once, and its end stays', async () => {
  const destination = join(room.outside, 'new', 'copy')
  const planned = await plan('https://code.example/project', `${destination}/`)
  expect([planned.body.target.destination.displayName, readdirSync(room.outside)]).toEqual(['copy', []])
  const ends = [...(await Promise.all([act('execute', planned), act('execute', planned)])), await act('cancel', planned)]
  for (const end of ends) expect(end).toEqual({ ...planned.body, state: 'succeeded', completedSteps: ['checked-out'] })
  expect(existsSync(join(destination, 'a.txt'))).toBe(true)
})

test.each([
  ['the folders it made', 'new/copy', []],
  ['nothing of a folder that was there', '.', []],
])('a failure takes back %s', async (_name, place, left) => {
  const ended = await act('execute', await plan('https://code.example/nothing', join(room.outside, place)))
  expect(ended).toMatchObject({ state: 'failed', error: { message: expect.stringContaining('does not') } })
  expect(readdirSync(room.outside)).toEqual(left)
})

test('a clone in one call answers its folder, and a failure as one', async () => {
  const clone = (name: string) => {
    return room.call('POST', '/api/fs/clone', {}, { remoteUrl: `https://code.example/${name}`, destinationPath: join(room.outside, name) })
  }
  expect(await clone('project')).toMatchObject({ status: 200, body: { success: true, path: join(room.outside, 'project') } })
  expect(await clone('nothing')).toMatchObject({ status: 502, body: { error: expect.stringContaining('does not') } })
  expect(readdirSync(room.outside)).toEqual(['project'])
})

test('a clone stays when a hook fails that runs after it', async () => {
  room.put({ 'hooks/post-checkout': '#!/bin/sh\nexit 2\n' })
  chmodSync(join(room.disk, 'hooks/post-checkout'), 0o755)
  room.git(room.disk, 'config', '--file', 'git.config', 'core.hooksPath', join(room.disk, 'hooks'))
  const destination = join(room.outside, 'copy')
  expect((await act('execute', await plan('https://code.example/project', destination))).state).toBe('succeeded')
  expect(existsSync(join(destination, 'a.txt'))).toBe(true)
})

test('a clone that hangs is cancelled, and one that a restart cut off has failed once its git has ended', async () => {
  vi.stubEnv('GIT_SSH_COMMAND', 'sleep 600 #')
  const planned = await plan('git@code.example:team/project.git', join(room.outside, 'copy'))
  const running = act('execute', planned)
  await expect.poll(() => existsSync(join(room.outside, 'copy'))).toBe(true)
  const afterRestart = (await NetworkOperations.open(room.services)).execute(planned.body.operationId)
  expect([(await act('cancel', planned)).state, (await running).state, readdirSync(room.outside)]).toEqual(['cancelled', 'cancelled', []])
  expect(await afterRestart).toMatchObject({ state: 'failed', error: { code: 'INTERRUPTED' } })
})

test('what is left of a clone is taken away, and nothing that somebody cloned there since', async () => {
  room.git(room.outside, 'clone', '--config=morvalen.clone=first', room.project, 'copy')
  const copy = join(room.outside, 'copy')
  await takeBackHalf(copy, 'second')
  expect(readdirSync(copy)).toEqual(['.git', 'a.txt'])
  await takeBackHalf(copy, 'first')
  expect(readdirSync(copy)).toEqual([])
})

test('what could run a program, give away a secret or overwrite files is refused', async () => {
  const free = join(room.outside, 'copy')
  const refused = await Promise.all([
    plan('ext::sh -c id', free),
    plan(room.project, free),
    plan('https://me:secret@code.example/project', free),
    plan('https://code.example/project', free, { unverifiedConfirmed: undefined }),
    plan('https://code.example/project', room.project),
  ])
  expect(refused.map(({ status }) => status)).toEqual([400, 400, 400, 400, 409])

  const planned = await plan('https://code.example/project', free)
  mkdirSync(join(free, 'mine'), { recursive: true })
  expect([(await act('execute', planned)).state, readdirSync(free)]).toEqual(['failed', ['mine']])
})
