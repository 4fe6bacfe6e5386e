import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useSnippetsStore } from './snippets-store'

let stored: { name: string; content: string; aliases: string[] }[]
let server: ReturnType<typeof createFakeServer>
const store = () => useSnippetsStore.getState()

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  stored = []
  const taken = () => Response.json({ error: 'Exists already' }, { status: 409 })
  server = createFakeServer({
    'GET /api/config/snippets': () => stored,
    'POST /api/config/snippets/greeting': () => (stored.length > 0 ? taken() : null),
    'PATCH /api/config/snippets/greeting': null,
    'DELETE /api/config/snippets/greeting': null,
    'POST /api/config/snippets/expand': { text: 'Hello!' },
  })
  // A write is the one way to have the list read anew.
  await store().deleteSnippet('greeting')
  server.sent.length = 0
})

test('a new snippet takes the place of a known one, but not of one that nobody here has seen', async () => {
  stored = [{ name: 'greeting', content: 'theirs', aliases: [] }]
  const create = () => store().createSnippet('greeting', ' mine\n', { description: '' })
  expect(await create()).toBe(false)
  expect(server.calls()).not.toContain('PATCH /api/config/snippets/greeting')
  expect(store().snippets).toEqual(stored)
  expect(await create()).toBe(true)
  const update = server.sent.find(({ call }) => call.startsWith('PATCH'))
  expect(update?.body).toEqual({ content: ' mine\n', description: '' })
})

test('only texts that may refer to a snippet go to the server', async () => {
  stored = [{ name: 'greeting', content: 'Hello!', aliases: ['hi'] }]
  await store().updateSnippet('greeting', {})
  const texts = ['No reference', '# Title', 'See #12', '#hi', 'x #greeting-card']
  expect(await Promise.all(texts.map((text) => store().expandText(text)))).toEqual([...texts.slice(0, 3), 'Hello!', 'Hello!'])
  expect(store().getSnippetByName('hi')?.name).toBe('greeting')
  server.answers['POST /api/config/snippets/expand'] = () => Response.json({ error: 'Too deep' }, { status: 400 })
  await expect(store().expandText('#hi')).rejects.toThrow('Too deep')
})
