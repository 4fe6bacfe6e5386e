/*
 * Guards against a lost update when two pins of one session overlap. The session read and the
 * metadata patch are both faked over one shared variable, so the test sees what the server would
 * hold in the end.
 */
import { expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readContextObligatoryMessages } from '../../sync/messages/obligatory-messages'
import { patchSessionMetadata } from '../operations/session-server'
import { setMessageContextPin } from './message-context-pin'

// Vitest hoists this call above the imports, so the pin code gets the fakes too.
vi.mock('../operations/session-server', () => ({ assertExpectedRuntime: () => {}, patchSessionMetadata: vi.fn() }))

test('a second message that is pinned before the server has answered leaves the first one pinned', async () => {
  let metadata: Record<string, unknown> = {}
  vi.spyOn(opencodeClient, 'getSession').mockImplementation(
    async () => ({ id: 'ses_1', time: { created: 1, updated: 1 }, metadata }) as SessionRecord,
  )
  // Replaces the stored metadata whole: a second pin worked out from a read before the first patch
  // would erase msg_1.
  vi.mocked(patchSessionMetadata).mockImplementation(async (_id, patch) => (metadata = patch))
  const pin = (id: string) => setMessageContextPin('ses_1', '/harbor', { id, createdAt: 1, role: 'user' }, true)
  // Both calls start before either is awaited, which creates the overlap.
  await Promise.all([pin('msg_1'), pin('msg_2')])
  expect(readContextObligatoryMessages({ metadata }).map(({ id }) => id)).toEqual(['msg_1', 'msg_2'])
})
