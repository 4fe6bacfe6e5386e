/*
 * Checks against one demonstration of OpenCode, opened once for all tests, what a session tells
 * its agent and what a fork takes over. The first test drives the sync route with faked services
 * whose requests still reach the demonstration, and reads the entries back through its client. Its
 * steps build on each other: each sync is compared with what the one before has left, so they
 * can't be reordered. The second test forks sessions and checks that pins and notes point to the
 * copied messages.
 */
import type { SessionMessageInfo } from '@opencode/client'
import { Hono } from 'hono'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { openDemonstration, type TestDemonstration } from '../agent/runs/test-demonstration'
import type { ToldText } from '../automation/knowledge'
import type { Services } from '../services'
import { findCopies, metadataOfFork } from './fork-metadata'
import { sessionKnowledgeRoom } from './session-knowledge'

let agent: TestDemonstration

beforeAll(async () => {
  agent = await openDemonstration()
})
afterAll(() => agent.close())

test('brings the agent what the user pinned and how they like their answers, and writes only changes', async () => {
  const { session, messages } = await agent.play('Remember the milk')
  const other = await agent.play('Forget this')
  // Only the first is a message of this session. The second exists nowhere and the third belongs
  // to `other`; both must drop out without failing the sync.
  const pins = [{ id: messages.find(({ type }) => type === 'user')!.id }, { id: 'msg_gone' }, { id: other.messages[0]!.id }]
  // The fakes read these three anew at each call, so assigning to them between two syncs is enough
  // to change what the room sees.
  let metadata: object = {}
  let settings: Record<string, unknown> = {}
  let texts: Record<string, ToldText> = {}
  // Passes each call on, so the writes take effect and can still be counted.
  const request = vi.fn((path: string, init?: RequestInit) => fetch(agent.url + path, init))
  const http = new Hono()
  sessionKnowledgeRoom({ http, socket: () => {} }, {
    openCode: { request },
    knowledge: { textsFor: async () => texts },
    sessions: { metadata: () => metadata },
    settings: { read: () => settings },
    folders: { prepare: async () => {} },
  } as unknown as Services)
  // Returns the writes of this one sync and the entries that OpenCode holds afterwards. Calls
  // without a method are reads and are left out. The methods are sorted because the writes run
  // side by side, in no fixed order.
  const synchronize = async () => {
    request.mockClear()
    const body = JSON.stringify({ directory: agent.project, sessionId: session.id })
    expect((await http.request('/api/session-knowledge/sync', { method: 'POST', body })).status).toBe(204)
    const changes = request.mock.calls.flatMap(([, init]) => (init?.method ? init.method : []))
    const entries = await agent.client.session.instructions.entry.list({ sessionID: session.id })
    return [changes.sort(), Object.fromEntries(entries.map(({ key, value }) => [key, value]))]
  }

  expect(await synchronize()).toEqual([[], {}])
  metadata = { morvalen: { context_obligatory_messages: pins } }
  settings = { responseStyleEnabled: true, responseStylePreset: 'custom', responseStyleCustomInstructions: ' In verse ' }
  const entries = { 'morvalen.pinned-messages': 'User: Remember the milk', 'morvalen.response-style': 'In verse' }
  expect(await synchronize()).toEqual([['PUT', 'PUT'], entries])
  // The same wishes again: the entries are there already, so nothing may be written.
  expect(await synchronize()).toEqual([[], entries])
  settings = {}
  expect(await synchronize()).toEqual([['DELETE'], { 'morvalen.pinned-messages': 'User: Remember the milk' }])

  // Each `ä` takes two bytes, so the note has some 18,000 bytes against the 8,192 of an entry. As
  // it has a `rest`, it is cut once and ends with that hint; the short text stays as it is.
  texts = { 'morvalen.note-1': { text: 'ä'.repeat(9_000), rest: 'Read on.' }, 'morvalen.memory': { text: 'Tabs', rest: '' } }
  const [changes, told] = (await synchronize()) as [string[], Record<string, string>]
  expect([changes, told['morvalen.memory'], told['morvalen.note-1']]).toEqual([
    ['PUT', 'PUT'],
    'Tabs',
    expect.stringMatching(/^ä{3000,}…\n\nRead on\.$/),
  ])
  // About 31,900 bytes as JSON, where each emoji takes four bytes and each line break two, so it
  // needs at least four entries. With `rest` null nothing may be lost.
  const whole = Array.from({ length: 3_000 }, (_, line) => `😀 ${line}`).join('\n')
  texts = { 'morvalen.note-1': { text: whole, rest: null } }
  const parts = Object.entries((await synchronize())[1] as Record<string, string>).filter(([key]) => key.startsWith('morvalen.note-1'))
  expect(parts.length).toBeGreaterThan(3)
  // Takes the lead-in off the later parts and joins them in the order in which the entries were
  // listed.
  expect(parts.map(([, part]) => part.replace(/^This goes on .*\n\n/, '')).join('')).toBe(whole)
  texts = {}
  // How many parts there were is left open, so only the kind of call is checked.
  expect(new Set((await synchronize())[0] as string[])).toEqual(new Set(['DELETE']))

  const long = await agent.play('ä'.repeat(20_000), session)
  // Both pins together are too long. Only texts above the current limit are cut, so the short one
  // stays whole while the long one ends in an ellipsis.
  metadata = { morvalen: { context_obligatory_messages: [...pins, { id: long.messages.findLast(({ type }) => type === 'user')!.id }] } }
  const [, { 'morvalen.pinned-messages': text }] = (await synchronize()) as [unknown, Record<string, string>]
  expect(text).toMatch(/^User: Remember the milk\n\n---\n\nUser: ä+…$/)

  // They are still there, but the prompt that follows makes an end of them. One that waited long has an early id.
  await agent.client.session.prompt({ sessionID: session.id, id: 'msg_000000000000late', text: 'Late' })
  await agent.client.session.wait({ sessionID: session.id })
  metadata = { morvalen: { context_obligatory_messages: [...pins, { id: 'msg_000000000000late' }] } }
  expect((await synchronize())[1]).toEqual({ 'morvalen.pinned-messages': 'User: Remember the milk\n\n---\n\nUser: Late' })
  // Takes back the long prompt and with it `Late`, which follows it. The sync drops the first by
  // `revert.messageID` and the second through the messages read since then.
  await agent.client.session.revert.stage({ sessionID: session.id, messageID: long.messages.findLast(({ type }) => type === 'user')!.id })
  expect((await synchronize())[1]).toEqual({ 'morvalen.pinned-messages': 'User: Remember the milk' })
})

/** What a session has noted, once it was forked before this message, or whole. */
async function fork(sessionID: string, morvalen: MorvalenMetadata, before?: string) {
  // Without `before` the whole session is copied. The notes are only worked out here and not
  // stored with the fork, so a test that forks a fork has to hand them on itself.
  const { id, fork: origin } = await agent.client.session.fork({ sessionID, before })
  const openCode = { request: (path: string) => fetch(agent.url + path) } as Services['openCode']
  const copies = await findCopies(openCode, { morvalen }, sessionID, id)
  return {
    id,
    notes: metadataOfFork({ morvalen }, origin?.boundary, copies).morvalen as MorvalenMetadata,
    messages: await agent.messages(id),
  }
}

test('a fork has the pins and notes of its source on its own copies, and none from behind its end, nor has a fork of it', async () => {
  const session = await agent.newSession()
  // They are delivered at the same moment.
  for (const text of ['Lamps', 'Quays']) await agent.client.session.prompt({ sessionID: session.id, text, resume: false })
  // The two prompts before were sent with `resume: false` and wait; this turn takes them along.
  await agent.play('Ropes', session)
  const { messages } = await agent.play('Later', session)
  const isPrompt = (message: SessionMessageInfo, words: string) => message.type === 'user' && message.text === words
  // The order counts: index 2 is the prompt before which the forks below end, while 0, 1 and 3 lie
  // ahead of it and must survive.
  const pinned = [
    ...['Lamps', 'Quays', 'Later'].map((words) => messages.find((message) => isPrompt(message, words))!),
    messages.find(({ type }) => type === 'assistant')!,
  ]
  const pins = pinned.map(({ id }) => ({ id, createdAt: 1, role: 'user' as const }))
  const later = pinned[2]!.id
  const notes: MorvalenMetadata = {
    context_obligatory_messages: pins,
    assist: {
      recap: 'Late',
      suggestion: 'Go home',
      forMessageID: messages.findLast(({ type }) => type === 'assistant')!.id,
      generatedAt: 1,
    },
    linkedWork: { 'https://linear.app/harbor/issue/ENG-3': { kind: 'linear', label: 'ENG-3', title: 'Gulls', messageID: later } },
  }
  const begun = { ...notes.linkedWork!['https://linear.app/harbor/issue/ENG-3']!, isBeginning: true as const, messageID: pinned[0]!.id }
  const withBeginning = await fork(session.id, { linkedWork: { begun } }, later)
  const firstCopy = withBeginning.messages.find((message) => isPrompt(message, 'Lamps'))!.id
  expect(withBeginning.notes).toEqual({ linkedWork: { begun: { ...begun, messageID: firstCopy } } })
  // This fork ends before the very message that the link belongs to, so the link is dropped.
  expect((await fork(withBeginning.id, withBeginning.notes, firstCopy)).notes).toEqual({ linkedWork: {} })
  // Such a name is that of a message of the parent, which a fork once took over.
  const former = { begun: { ...begun, isBeginning: undefined } }
  expect((await fork(withBeginning.id, { linkedWork: former })).notes).toEqual({ linkedWork: former })

  const whole = await fork(session.id, notes)
  const copyOfLater = whole.messages.find((message) => isPrompt(message, 'Later'))!.id
  expect(whole.notes.linkedWork).toMatchObject({ 'https://linear.app/harbor/issue/ENG-3': { messageID: copyOfLater } })
  // Two ways to the same end: a fork before `Later`, and a whole fork that is forked again before
  // its copy of `Later`. Both must keep the same.
  for (const end of [await fork(session.id, notes, later), await fork(whole.id, whole.notes, copyOfLater)]) {
    const { context_obligatory_messages: found = [], ...others } = end.notes
    // Copies have ids of their own, so these are blanked before comparing. A pin that points to no
    // message of the fork would leave nothing but the blank id and fail.
    expect(found.map(({ id }) => ({ ...end.messages.find((copy) => copy.id === id), id: '' }))).toEqual(
      [pinned[0], pinned[1], pinned[3]].map((message) => ({ ...message, id: '' })),
    )
    // The recap belongs to the answer to `Later` and the link to `Later` itself, so neither is
    // left.
    expect(others).toEqual({ linkedWork: {} })
  }
})
