/*
 * Feeds made-up `/health` answers to `fetchStartupDiagnostics` through its `request` parameter, so
 * neither network nor mocks are needed, and checks when there is a diagnosis and which error and
 * binary it names.
 */
import { expect, test } from 'vitest'
import { fetchStartupDiagnostics } from './startup-diagnostics'

const ask = (answer: unknown, status = 200) => {
  return fetchStartupDiagnostics(new AbortController().signal, () => Promise.resolve(Response.json(answer, { status })))
}

function launchedWith(binaries: object) {
  return { lastOpenCodeLaunchDiagnostics: { launchedAt: '', ...binaries } }
}

// Each row holds a name, the health answer and the expected result. The second shows that
// readiness outweighs a stopped process and an old error.
test.each([
  ['nothing speaks against OpenCode', {}, null],
  ['it is ready', { isOpenCodeReady: true, openCodeRunning: false, lastOpenCodeError: 'old' }, null],
  ['it is not ready, and nobody knows why', { isOpenCodeReady: false }, { error: null, binary: null }],
  [
    'it did not start',
    { openCodeRunning: false, lastOpenCodeError: 'No such file', opencodeBinaryResolved: '/b', ...launchedWith({ binary: '/c' }) },
    { error: 'No such file', binary: '/b' },
  ],
  [
    'it was started by a wrapper',
    { isOpenCodeReady: false, ...launchedWith({ sourceBinary: '/a', binary: '/c' }) },
    { error: null, binary: '/a' },
  ],
])('when %s', async (_name, health, diagnostics) => {
  expect(await ask(health)).toEqual(diagnostics)
})

// It has to reject, because null would mean that nothing is wrong.
test('a server that refuses to say is no diagnosis', async () => {
  await expect(ask({}, 503)).rejects.toThrow('/health: 503')
})
