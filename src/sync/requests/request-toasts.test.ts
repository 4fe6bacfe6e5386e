/*
 * Calls announcePermission with a mocked toast and neighbours entered here, and reads from the
 * toast options whether each notice ends by itself.
 */
import { expect, test, vi } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { enterNeighbour } from '../neighbours'
import { announcePermission } from './request-toasts'

/**
 * Hoisted because vi.mock runs before the imports and its factory needs this function.
 */
const info = vi.hoisted(() => vi.fn())
vi.mock('../../ui/toast', () => ({ toast: { info } }))

test('a notice stays until somebody has answered, unless the list of sessions tells who waits', () => {
  const sessions = [{ id: 'listed' }, { id: 'helper', parentID: 'listed' }, { id: 'elsewhere' }].map((session) => {
    return { title: session.id, ...session } as SessionRecord
  })
  enterNeighbour('sessionIndex', { find: (id: string) => sessions.find((session) => session.id === id) } as never)
  enterNeighbour('isListed', ({ id }) => id === 'listed')
  for (const sessionID of ['listed', 'helper', 'elsewhere', 'unknown'])
    announcePermission('/harbor', { id: 'per', sessionID, action: 'shell', resources: [] })
  // The helper's notice ends too, since its asker is the listed parent. An unlisted session and
  // one without a record both get Infinity.
  expect(info.mock.calls.map(([, { duration }]) => Number.isFinite(duration))).toEqual([true, true, false, false])
})
