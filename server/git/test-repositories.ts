import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll } from 'vitest'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import type { Services } from '../services'
import { gitRoom } from './routes'

/** For tests: git's calls over a temporary disk, with an OpenCode that is away. */
export function serveGitRoom(more: Partial<Services> = {}): Promise<TestRoom> {
  const openCode = { request: () => Promise.reject(new Error('away')) } as unknown as Services['openCode']
  return serveTestRoom([gitRoom], { serverId: 'server', notices: { publish() {} }, openCode, ...more })
}

/** For tests: fills the first room as it is told to, and each later one with a copy. That takes less time than starting git so often. */
export function fillOnce(fill: (room: TestRoom) => void): (room: TestRoom) => void {
  const copy = mkdtempSync(join(tmpdir(), 'morvalen-filled-'))
  afterAll(() => rmSync(copy, { recursive: true, force: true }))
  let firstDisk: string | null = null
  return (room) => {
    if (!firstDisk) {
      fill(room)
      // What the server itself keeps there belongs to its room.
      const filter = (path: string) => path !== join(room.disk, 'data') && !path.endsWith('.sample')
      cpSync(room.disk, copy, { recursive: true, filter })
      firstDisk = room.disk
      return
    }
    for (const name of readdirSync(copy)) rmSync(join(room.disk, name), { recursive: true, force: true })
    cpSync(copy, room.disk, { recursive: true })
    // Remotes are known by their whole paths.
    for (const path of readdirSync(room.disk, { recursive: true, encoding: 'utf8' }).filter((path) => basename(path) === 'config')) {
      const file = join(room.disk, path)
      writeFileSync(file, readFileSync(file, 'utf8').replaceAll(firstDisk, room.disk))
    }
  }
}
