/*
 * Checks which files of a turn are put down to another session in the same folder. Each case sets
 * what the first answer noted, what its own tools edited, and when the other session wrote a.ts.
 * The store of sessions is the real one, while the message parts and the client's pages are made
 * up here.
 */
import { expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import type { AssistantMessage, MessageWithParts, PartRecord, SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { findFilesChangedOnlyByOthers } from './files-of-others'

/**
 * Hoisted, as vi.mock is moved above the imports and its factory could not reach an ordinary
 * constant.
 */
const ownParts = vi.hoisted(() => new Map<string, PartRecord[]>())
vi.mock('../../sync/sync-reads', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  readMessageParts: (id: string) => ownParts.get(id),
}))

const edit = (path: string, end: number) =>
  ({ type: 'tool', tool: 'edit', state: { status: 'completed', input: { path }, time: { start: end, end } } }) as unknown as PartRecord

/**
 * The id comes from the creation time, so answers of one test need different times to keep their
 * parts apart.
 */
function answer(sessionID: string, created: number, completed: number, files: string[] = []): AssistantMessage {
  return { id: `msg_${created}`, sessionID, role: 'assistant', time: { created, completed }, snapshot: { files } } as AssistantMessage
}

// This session has answered from 10 to 20 s and from 40 to 50 s.
test.each([
  ['that it has only seen change', ['a.ts'], [], 15_000, ['/shop/a.ts']],
  ['that were written between its answers', [], [], 30_000, ['/shop/a.ts']],
  ['but none that it has edited, too', ['a.ts'], [edit('a.ts', 12_000)], 15_000, []],
  ['but none that a command of its own changed at another time', ['a.ts'], [], 45_000, []],
])('of the files after a turn, those count as the work of others %s', async (_name, noted, own, writtenAt, expected) => {
  // Same folder and overlapping times: without either, the second session would not be asked for
  // its messages.
  const sessions = ['ses_1', 'ses_2'].map((id) => ({ id, title: '', directory: '/shop', time: { created: 0, updated: 60_000 } }))
  useGlobalSessions.getState().upsertSessions(sessions as SessionRecord[])
  const answers = [answer('ses_1', 10_000, 20_000, noted), answer('ses_1', 40_000, 50_000)]
  // Set in every case, even to an empty list, as the map is shared and the id stays the same.
  ownParts.set(answers[0]!.id, own)
  // The other session has worked on for long: its newest messages say nothing of this turn.
  const pages: Record<string, MessageWithParts[]> = {
    newest: [{ info: answer('ses_2', 70_000, 71_000), parts: [edit('later.ts', 70_500)] }],
    older: [{ info: answer('ses_2', 5_000, 60_000), parts: [edit('a.ts', writtenAt)] }],
  }
  // The newest page begins at 70 s, after the turn, so reading must go on to the older one; its
  // own message is then dropped for starting after 50 s.
  vi.spyOn(opencodeClient, 'getSessionMessages').mockImplementation(async (_id, { cursor } = {}) => {
    return { items: pages[cursor ?? 'newest']!, cursor: cursor ? {} : { next: 'older' } }
  })
  // With the tolerance of a second, the first answer covers 9 to 21 s. A write at 15 s explains
  // the noted a.ts, one at 45 s does not.
  expect([...(await findFilesChangedOnlyByOthers('/shop', answers))]).toEqual(expected)
})
