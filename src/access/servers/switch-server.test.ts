import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { writeHostGlobal } from '../../runtime/host-globals'
import { cancelSwitch, switchToServer } from './switch-server'

/** By address: lets the server there answer. */
const answers = new Map<string, () => void>()

beforeEach(() => {
  vi.stubGlobal('fetch', async () => Response.json({ token: 'token', expiresAt: Date.now() + 3_600_000 }))
  writeHostGlobal('__MORVALEN_DESKTOP__', {
    invoke: (_name: string, { url }: { url: string }) =>
      new Promise((resolve) => answers.set(url, () => resolve({ status: 'ok', latencyMs: 1 }))),
  })
  setRuntimeEndpoint({ apiBaseUrl: 'http://here.test', runtimeKey: 'local' })
})

afterEach(() => {
  writeHostGlobal('__MORVALEN_DESKTOP__', undefined)
  vi.unstubAllGlobals()
})

const choose = (id: string) => {
  const answer = switchToServer({ id, label: id, url: `http://${id}.test` }, { isSsh: false, onSshStatus() {} })
  return { answer: () => answers.get(`http://${id}.test`)!(), outcome: answer.then(({ kind }) => kind) }
}

test('of two choices the newer one counts, whichever server answers first', async () => {
  const [first, second] = [choose('slow'), choose('quick')]
  second.answer()
  expect([await second.outcome, getRuntimeKey()]).toEqual(['switched', 'host:quick'])
  first.answer()
  expect([await first.outcome, getRuntimeKey()]).toEqual(['cancelled', 'host:quick'])
})

test('a choice that was taken back does not happen later', async () => {
  const choice = choose('late')
  cancelSwitch()
  choice.answer()
  expect([await choice.outcome, getRuntimeKey()]).toEqual(['cancelled', 'local'])
})
