/*
 * Sends calls that would make, list or use a folder of this machine, with a path that belongs to
 * an isolated space. Each has to be answered with 409 and the code "space_folder", whichever room
 * it goes to. A fresh room is served for each case and closed after it.
 */
import { existsSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { filesRoom } from '../files/routes'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { gitRoom } from '../git/routes'
import { terminalRoom } from '../terminal/routes'
import { TerminalBook } from '../terminal/terminals'

const folder = '/spaces/s-none/src'
let room: TestRoom

beforeEach(async () => {
  const terminals = new TerminalBook({ notices: { publish() {} } })
  // Such a path becomes known as soon as a chat has worked there.
  room = await serveTestRoom([filesRoom, gitRoom, terminalRoom], { terminals, sessions: { knownDirectories: () => [folder] } as never })
})
afterEach(() => room.close())

test.each([
  ['POST', '/api/fs/mkdir', {}, { path: folder }],
  ['GET', '/api/fs/list', { path: folder }, undefined],
  ['GET', '/api/git/status', { directory: folder }, undefined],
  ['POST', '/api/git/init', { directory: folder }, {}],
  ['POST', '/api/terminal', {}, { id: 'terminal_of_a_test', cwd: folder, cols: 80, rows: 24 }],
])('%s %s is not carried out on this machine for a space', async (method, path, query, body) => {
  expect(await room.call(method, path, query, body)).toMatchObject({ status: 409, body: { code: 'space_folder' } })
  // The answer alone would not prove it: a call could have made the folder first and been refused
  // afterwards.
  expect(existsSync(folder)).toBe(false)
})
