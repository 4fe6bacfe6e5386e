import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LimitProvider, ProviderLimits } from '../../src/contract/usage'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import type { Services } from '../services'
import { limitServices } from './limit-services'
import { limitsRoom } from './limit-routes'
import { startLimitService } from './test-limit-service'

let service: Awaited<ReturnType<typeof startLimitService>>
let room: TestRoom
const told: unknown[] = []

beforeEach(async () => {
  service = await startLimitService()
  room = await serveTestRoom([limitsRoom], {
    log: { info: (...words) => told.push(words), warn: (...words) => told.push(words) },
  } as Partial<Services>)
  Object.assign(room.services.environment, { limitServiceUrl: service.address })
  vi.stubEnv('HOME', room.disk)
  for (const name of [
    'CLAUDE_CONFIG_DIR',
    'CODEX_HOME',
    ...limitServices.flatMap((known) => (known.access === 'key' ? known.variable : [])),
  ])
    vi.stubEnv(name, '')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
  await service.close()
})

const read = async (id: string, query?: Record<string, string>) => (await room.call<ProviderLimits>('GET', `/api/quota/${id}`, query)).body
const give = (id: string, access: object) => room.call<{ providers: LimitProvider[] }>('PUT', `/api/quota/${id}/access`, {}, access)

const signIns = (token: string, expiresAt = Date.now() + 60_000) => ({
  '.claude/.credentials.json': JSON.stringify({ claudeAiOauth: { accessToken: token, expiresAt } }),
  '.codex/auth.json': JSON.stringify({ tokens: { access_token: token, account_id: 'acc' } }),
})

const hours = (count: number) => count * 3600
test.each([
  [
    'claude',
    null,
    [
      { seconds: hours(5), usedPercent: 34 },
      { seconds: hours(168), usedPercent: 81.5 },
      { model: 'Opus', usedPercent: 12 },
    ],
  ],
  ['codex', 'plus', [{ seconds: hours(5), usedPercent: 12 }]],
  ['github-copilot', 'individual', [{ kind: 'premium', usedPercent: 60 }]],
  [
    'kimi-for-coding',
    null,
    [
      { seconds: hours(5), usedPercent: 20 },
      { seconds: hours(168), usedPercent: 25 },
    ],
  ],
  ['nano-gpt', null, [{ seconds: hours(24), usedPercent: 30 }]],
  ['openrouter', null, [{ kind: 'credits', usedPercent: 75, left: { amount: 5, currency: 'USD' }, resetAt: null }]],
  [
    'zai-coding-plan',
    'pro',
    [
      { seconds: hours(5), usedPercent: 7 },
      { kind: 'tools', usedPercent: null, resetAt: null },
    ],
  ],
  ['zhipuai-coding-plan', null, []],
  ['deepseek', null, [{ kind: 'balance', usedPercent: null, left: { amount: 110.5, currency: 'CNY' } }]],
])('the limits of %s', async (id, plan, limits) => {
  expect(await read(id)).toEqual({ state: 'missing' })
  expect(service.seen).toEqual([])
  room.put(signIns('right'))
  await give(id, limitServices.find((known) => known.id === id)?.access === 'key' ? { key: ' right ' } : { signIn: true })
  expect(await read(id)).toMatchObject({ state: 'read', plan, limits })
  // Windows that look at the same time share an answer.
  await read(id)
  expect(service.seen).toHaveLength(1)
})

test.each([
  ['wrong', 'refused'],
  ['in two\nlines', 'refused'],
  ['403', 'refused'],
  ['429', 'busy'],
  ['503', 'unreachable'],
  ['302', 'unreachable'],
  ['200', 'unknown-answer'],
])('a key that gets the answer %s: %s, and it stands in no answer and no log', async (key, reason) => {
  const answers = [await give('deepseek', { key: `secret ${key}` }), await read('deepseek')]
  expect(answers[1]).toMatchObject({ state: 'failed', reason })
  expect(JSON.stringify([answers, told])).not.toContain('secret')
  const file = join(room.disk, 'data', 'provider-access.json')
  expect(statSync(file).mode & 0o077).toBe(0)
  await room.call('DELETE', '/api/quota/deepseek/access')
  expect(await read('deepseek')).toEqual({ state: 'missing' })
  expect(readFileSync(file, 'utf8')).not.toContain('secret')
})

test('the sign-in of a program is only read once the user allows it, and says when it is over', async () => {
  room.put(signIns('right'))
  expect(await read('claude')).toEqual({ state: 'missing' })
  await give('claude', { signIn: true })
  room.put(signIns('right', Date.now() - 1))
  expect(await read('claude')).toMatchObject({ reason: 'expired' })
  room.put(signIns('revoked'))
  expect(await read('claude', { fresh: 'true' })).toMatchObject({ reason: 'expired' })
  room.put({ '.claude/.credentials.json': '{}' })
  expect(await read('claude', { fresh: 'true' })).toMatchObject({ reason: 'signed-out' })
  expect(readFileSync(join(room.disk, 'data', 'provider-access.json'), 'utf8')).not.toContain('right')
})

test('a key among the user’s variables counts until another one is entered', async () => {
  await room.services.variables.change(null, { DEEPSEEK_API_KEY: 'wrong' })
  expect(await read('deepseek')).toMatchObject({ reason: 'refused' })
  const { body } = await give('deepseek', { key: 'right' })
  expect(body.providers.find(({ id }) => id === 'deepseek')).toEqual({
    id: 'deepseek',
    name: 'DeepSeek',
    access: 'key',
    source: 'saved',
    place: 'DEEPSEEK_API_KEY',
  })
  expect(await read('deepseek')).toMatchObject({ state: 'read' })
  expect(existsSync(join(room.disk, 'data', 'provider-access.json'))).toBe(true)
})
