/*
 * Runs the snippets store against a fake server whose list is whatever `stored` holds at the
 * moment. The tests change `stored` behind the store's back to play another user, and check which
 * calls are sent and which are refused.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useSnippetsStore } from './snippets-store'

let stored: { name: string; content: string; aliases: string[]; scope: 'global' | 'project' }[]
let server: ReturnType<typeof createFakeServer>
const store = () => useSnippetsStore.getState()

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  stored = []
  server = createFakeServer({
    'GET /api/config/snippets': () => stored,
    'PATCH /api/config/snippets/greeting': null,
    'DELETE /api/config/snippets/greeting': null,
    'POST /api/config/snippets/expand': { text: 'Hello!' },
  })
  // A write is the one way to have the list read anew.
  await store().deleteSnippet('greeting')
  // Forgets the calls of the setup, so a test finds only its own in `sent`.
  server.sent.length = 0
})

test('of two snippets with one name the one that is meant is changed, unless somebody else has changed it', async () => {
  stored = [
    { name: 'greeting', content: 'Ours', aliases: [], scope: 'project' },
    { name: 'greeting', content: 'Mine', aliases: [], scope: 'global' },
  ]
  // Deletes nothing from `stored`; it makes the store read both snippets.
  await store().deleteSnippet('greeting')
  // Only the project's snippet differs now, so the update of the global one has to pass.
  stored = [{ ...stored[0]!, content: 'Theirs' }, stored[1]!]
  await store().updateSnippet('greeting', { content: 'New' }, { scope: 'global' })
  const update = server.sent.find(({ call }) => call.startsWith('PATCH'))
  expect(update).toMatchObject({ query: { scope: 'global' }, body: { content: 'New' } })
  // The write before had the list read anew, so it takes another change to cause a conflict.
  stored = [{ ...stored[0]!, content: 'Theirs again' }, stored[1]!]
  await expect(store().updateSnippet('greeting', { content: 'New' }, { scope: 'project' })).rejects.toThrow('Somebody else')
})

test('only texts that may refer to a snippet go to the server', async () => {
  stored = [{ name: 'greeting', content: 'Hello!', aliases: ['hi'], scope: 'global' }]
  await store().updateSnippet('greeting', {})
  // "12" is a reference but begins with no known name; "greeting-card" begins with "greeting" and
  // is sent.
  const texts = ['No reference', '# Title', 'See #12', '#hi', 'x #greeting-card']
  expect(await Promise.all(texts.map((text) => store().expandText(text)))).toEqual([...texts.slice(0, 3), 'Hello!', 'Hello!'])
  server.answers['POST /api/config/snippets/expand'] = () => Response.json({ error: 'Too deep' }, { status: 400 })
  await expect(store().expandText('#hi')).rejects.toThrow('Too deep')
})
