/*
 * Runs space actions against a fake server and a mocked question, and judges them by the requests
 * that were sent and by what is left in the store. The cases cover a deletion based on outdated
 * knowledge, a start whose answer fails although the space runs, and actions that would end
 * terminal commands.
 */
import { expect, test, vi } from 'vitest'
import type { SpaceEntry } from '../../contract/spaces'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { runSpaceAction } from './space-actions'
import { useSpacesStore } from './spaces-store'

test('a space that this window takes for unready, and in which somebody works by now, is not called off unasked', async () => {
  const space = { id: 's-1', name: 'Lighthouse', state: 'preparing', directory: '/spaces/s-1' } as SpaceEntry
  // Deletes only for the state `now`, which the call for changes hands out. Any other state is
  // answered with 409, as for a space that has changed meanwhile.
  const server = createFakeServer({
    'DELETE /api/spaces/s-1': ({ body }) =>
      (body as { state?: string | null }).state === 'now'
        ? { chats: { archived: 0 }, failures: [] }
        : Response.json({ code: 'CHANGED' }, { status: 409 }),
    'GET /api/spaces/s-1/changes': { hasChanges: true, isAtWork: false, otherWork: [], queued: 0, state: 'now' },
  })
  useSpacesStore.setState({ journey: new Map([['s-1', space]]) })
  const question = vi.spyOn(confirmQuestion, 'ask').mockResolvedValueOnce(false)
  await runSpaceAction('s-1', 'remove')
  expect(question).toHaveBeenCalledOnce()
  const deletions = () => server.sent.filter(({ call }) => call.startsWith('DELETE')).map(({ body }) => body)
  // The attempt with state null went out without a question and was refused. The declined question
  // then kept a second one from being sent.
  expect(deletions()).toEqual([{ state: null }])

  question.mockResolvedValueOnce(true)
  await runSpaceAction('s-1', 'remove')
  // The second run again begins with null. Only the last request carries the state that the user
  // agreed to.
  expect(deletions().at(-1)).toEqual({ state: 'now' })
})

test('a start of which only the answer got lost is no failure', async () => {
  const space = {
    id: 's-1',
    name: 'Lighthouse',
    step: 'ready',
    directory: '/spaces/s-1',
    machine: null,
    network: null,
    state: 'exited',
    failure: null,
    placeId: 'local',
    wantedDomains: [],
    damage: null,
    projectDirectory: null,
    projectFolder: { path: '/project', found: true },
    grants: [],
    needsAccess: [],
    accessFailures: [],
    access: 'known',
    setup: null,
    applicable: false,
    interruption: null,
  }
  // The start answers 504, yet the list read afterwards shows the space running. That list
  // decides.
  createFakeServer({
    'POST /api/spaces/s-1/start': () => Response.json({}, { status: 504 }),
    'GET /api/spaces': () => [{ ...space, state: 'running' }],
  })
  useSpacesStore.setState({ journey: new Map([['s-1', space as unknown as SpaceEntry]]) })
  await runSpaceAction('s-1', 'start')
  const { journey, actions } = useSpacesStore.getState()
  // No entry in `actions` means neither an action under way nor a failure standing at the space.
  expect([journey?.get('s-1')?.state, actions.size]).toEqual(['running', 0])
})

// These two end terminal commands and so have to name them. Restarting only OpenCode asks without
// looking for any.
test.each(['stop', 'restart'] as const)('what runs in the terminals of a space is told before a %s ends it', async (action) => {
  const space = { id: 's-1', name: 'Lighthouse', state: 'running', directory: '/spaces/s-1' } as SpaceEntry
  const server = createFakeServer({ 'GET /api/terminal/commands': { commands: ['make'] } })
  useSpacesStore.setState({ journey: new Map([['s-1', space]]) })
  const question = vi.spyOn(confirmQuestion, 'ask').mockResolvedValueOnce(false)
  await runSpaceAction('s-1', action)
  expect(question).toHaveBeenLastCalledWith(expect.objectContaining({ message: expect.stringContaining('make') }))
  // Declining must leave the server untouched, so no POST may have gone out.
  expect(server.sent.filter(({ call }) => call.startsWith('POST'))).toEqual([])
})
