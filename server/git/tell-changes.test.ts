/*
 * Moves files through the rename call and records the directory of each published notice in
 * `told`, in the order of publishing. `splice(0)` empties that record after each move, so an
 * expectation sees the notices of one move alone.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { filesRoom } from '../files/routes'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { repositoryNewsRoom } from './tell-changes'

let room: TestRoom
let told: unknown[] = []
beforeEach(async () => {
  told = []
  const notices = { publish: (_type: string, { directory }: Record<string, unknown>) => void told.push(directory) }
  room = await serveTestRoom([repositoryNewsRoom, filesRoom], { notices })
})
afterEach(() => room.close())

it('tells of a change by the top of its repository, as the window calls it, and of a move by both', async () => {
  const { project, disk } = room
  room.put({ 'project/web/site/a.txt': 'a', 'project/library/b.txt': 'b' })
  for (const repository of [join(project, 'web'), join(project, 'library')]) room.git(repository, 'init')
  symlinkSync(join(project, 'web'), join(disk, 'linked'))
  mkdirSync(join(project, 'plain'))
  const move = (oldPath: string, newPath: string, directory: string) =>
    room.post('/api/fs/rename', { oldPath: join(project, oldPath), newPath: join(project, newPath) }, { changedBy: 'w', directory })
  // Both folders lie in `web`, and one repository is told of only once.
  await move('web/site/a.txt', 'web/site/c.txt', join(project, 'web/site'))
  expect(told.splice(0)).toEqual([join(project, 'web')])
  await move('web/site/c.txt', 'library/c.txt', join(project, 'library'))
  expect(told.splice(0)).toEqual([join(project, 'library'), join(project, 'web')])
  // The call names its folder by way of the link, so the notice keeps that spelling, `linked`, and
  // not the `web` that it leads to.
  await move('library/c.txt', 'plain/c.txt', join(disk, 'linked/site'))
  expect(told.splice(0)).toEqual([join(disk, 'linked'), join(project, 'library')])
  // Neither folder belongs to a checkout here, so each is told as it stands.
  await move('plain/c.txt', 'plain/d.txt', '/of-a-space')
  expect(told).toEqual(['/of-a-space', join(project, 'plain')])
})
