/*
 * Copies one chat into a temporary folder from a made-up OpenCode that gives a single page, then
 * reads it back and checks that whatever the run left open is closed in the answer.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { KeptChats } from './kept-chats'

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'morvalen-chats-'))))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('nothing looks at work in a chat that was copied in the middle of a run', async () => {
  const call = {
    type: 'tool',
    id: 'call',
    name: 'shell',
    time: { created: 2, ran: 3 },
    state: { status: 'running', input: { command: 'make' } },
  }
  // The first message has neither time nor content and must come back as it is. The second was
  // never completed, and is expected to end at 3, the latest time known within it.
  const data = [
    { id: 'odd', type: 'assistant' },
    { id: 'open', type: 'assistant', time: { created: 1 }, content: [{ type: 'text', text: 'I build it.' }, call] },
  ]
  const chats = new KeptChats(folder, { request: async () => Response.json({ data, cursor: {} }) }, { info: () => {}, warn: () => {} })
  // No copy exists yet, so with `isRunning: false` this would count the chat as failed and write
  // nothing.
  await chats.keep('s-1', [{ id: 'session' } as never], { isRunning: true })
  const answer = await chats.answer('s-1', '/api/session/session/message?order=asc')
  expect(await answer?.json()).toMatchObject({
    data: [
      data[0],
      {
        time: { completed: 3 },
        error: { type: 'aborted' },
        content: [
          { text: 'I build it.' },
          { time: { completed: 3 }, state: { status: 'error', input: { command: 'make' }, error: { type: 'aborted' } } },
        ],
      },
    ],
  })
})
