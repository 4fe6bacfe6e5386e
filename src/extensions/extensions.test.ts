import { expect, test } from 'vitest'
import { explainSilence, extensionChannel, readFrameMessage } from './frames/frame-messages'
import { fitMessages } from './services/run-action'
import { readInstallSource } from './settings/install'
import { sourcePageOf } from './settings/source-page'

const say = (type: string, payload: unknown, more = {}) =>
  readFrameMessage({ channel: extensionChannel, v: 1, type, id: 'a', payload, ...more })

test.each([
  ['another version', () => say('close', undefined, { v: 2 })],
  ['an unknown type', () => say('constructor', {})],
  ['no id', () => say('close', undefined, { id: undefined })],
  ['a blank toast', () => say('toast', { kind: 'info', message: '  ' })],
  [
    'two controls with one id',
    () =>
      say('status-controls', {
        controls: [
          { kind: 'button', id: 'a', label: 'A' },
          { kind: 'button', id: 'a', label: 'B' },
        ],
      }),
  ],
  [
    'a choice that is none of the options',
    () => {
      return say('status-controls', {
        controls: [{ kind: 'select', id: 'a', label: 'A', value: 'x', options: [{ value: 'y', label: 'Y' }] }],
      })
    },
  ],
  ['a path that names another host', () => say('request', { method: 'GET', path: '//evil.example/' })],
  ['a path that a browser reads as another host', () => say('request', { method: 'GET', path: '/\\evil.example/' })],
])('a page is not heard with %s', (_name, message) => expect(message()).toBeNull())

test('a page is heard, and what nobody knows is dropped', () => {
  expect(say('open-url', { url: ' https://example.org ', isByUser: true })).toEqual({
    request: { type: 'open-url', id: 'a', payload: { url: 'https://example.org' } },
  })
  expect(say('hello', undefined)).toEqual({ note: { type: 'hello' } })
  const item = { id: '1', title: 'Nobody has described it', url: 'https://example.org/1' }
  expect(say('resolve-result', { item: { ...item, text: ' ', author: '' } })).toEqual({
    note: { type: 'resolve-result', id: 'a', payload: { item } },
  })
  expect(say('file-snapshot-result', { snapshot: { content: '', version: 1 } })).not.toBeNull()
})

test('an author learns why a message is not heard', () => {
  const explain = (type: string, payload?: unknown) => explainSilence({ channel: extensionChannel, v: 1, type, id: 'a', payload })
  expect(explain('toast', { kind: 'info' })).toMatchObject({ type: 'toast', mistake: expect.stringMatching(/^payload\.message: /) })
  expect(explain('tost', {})).toMatchObject({ type: 'tost', mistake: expect.stringContaining('type') })
  expect(explainSilence({ type: 'toast' })).toBeNull()
})

test('of a long conversation an action gets the newest part that fits', () => {
  const base = { kind: 'session' as const, action: 'a', sessionId: 's', sessionTitle: 't', directory: null }
  const messages = Array.from({ length: 10 }, (_, index) => ({
    id: `${index}`,
    role: 'user' as const,
    text: 'x'.repeat(100),
    createdAt: 0,
  }))
  expect(fitMessages(base, messages)).toEqual({ ...base, messages })
  const fitted = fitMessages(base, messages, 600)
  expect(JSON.stringify(fitted).length).toBeLessThanOrEqual(600)
  expect(fitted).toMatchObject({ truncated: true, messages: messages.slice(-3) })
  expect(fitMessages(base, messages, 10)).toMatchObject({ truncated: true, messages: [] })
})

test.each([
  [' HTTPS://example.org/a.git ', { url: 'HTTPS://example.org/a.git' }],
  ['git@example.org:team/a.git', { url: 'git@example.org:team/a.git' }],
  ['git@host:team/a.git', null],
  ['http://example.org/a.git', null],
  ['file:///home/a', null],
  ['/home/a', { path: '/home/a' }],
  ['C:\\extensions\\a', { path: 'C:\\extensions\\a' }],
  ['C:a', null],
  ['extensions/a', null],
])('%s is installed from %j', (typed, source) => expect(readInstallSource(typed)).toEqual(source))

test.each([
  ['git@example.org:team/a.git', 'https://example.org/team/a'],
  ['https://me:secret@example.org:8443/team/a.git?x#y', 'https://example.org:8443/team/a'],
  ['ssh://git@example.org:22/team/a/', 'https://example.org/team/a'],
  ['http://example.org/a', null],
  ['https://example.org/', null],
])('the page of %s is %s', (url, page) => expect(sourcePageOf({ source: 'git', origin: { url } })).toBe(page))
