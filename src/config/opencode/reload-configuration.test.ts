/*
 * Runs the reading after a restart, and the restart that a user asks for, against a fake server
 * and a mocked toast. The checks look at which requests went out, in which order folders were read
 * and what the user was shown. The shared setup provides a healthy OpenCode and one active
 * project, and tests add the answers they need.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { changeDirectoryConfig, useConfigStore } from '../config-store'
import { testAgent } from '../test-catalogue'
import { refreshConfigurationAfterRestart } from './reload-configuration'
import { restartOpenCode } from './restart-opencode'

/**
 * Vitest moves vi.mock above the imports, so the object that its factory returns has to be hoisted
 * as well.
 */
const toast = vi.hoisted(() => ({ loading: vi.fn(), dismiss: vi.fn(), warning: vi.fn(), failure: vi.fn() }))
vi.mock('../../ui/toast', () => ({ toast }))

let server: ReturnType<typeof createFakeServer>

beforeEach(() => {
  vi.clearAllMocks()
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  server = createFakeServer({ 'GET /api/opencode/health': { healthy: true } })
  opencodeClient.reconnectToRuntimeBaseUrl()
  useProjectsStore.setState({ projects: [{ id: 'shop', path: '/shop' }], activeProjectId: 'shop' })
})

test('only what changed is read again', async () => {
  server.answers['GET /api/config/skills'] = { skills: [] }
  await refreshConfigurationAfterRestart({ scopes: ['skills'] })
  expect(server.calls()).toEqual(['GET /api/opencode/health', 'GET /api/config/skills'])
})

test('after a restart the folder on screen is read, then those that were opened before, and no others', async () => {
  useProjectsStore.setState({ projects: ['/shop', '/blog', '/never'].map((path) => ({ id: path, path })), activeProjectId: '/shop' })
  useConfigStore.setState({ settingsDefaultsLoaded: true })
  // A folder counts as opened when its agent list is not empty. "/never" gets no list here and so
  // must stay unread.
  for (const directory of ['/shop', '/blog']) changeDirectoryConfig(directory, { agents: [testAgent('build')] })
  const listAgents = vi.spyOn(opencodeClient, 'listAgents').mockResolvedValue([testAgent('build')])
  await refreshConfigurationAfterRestart({ scopes: ['agents'], mode: 'projects' })
  // The set drops repeated reads of a folder but keeps the order in which folders were first asked
  // for.
  const folders = () => [...new Set(listAgents.mock.calls.map(([directory]) => directory))]
  // The refresh resolves without waiting for "/blog", which is read in the background, so the
  // check has to be repeated until it holds.
  await vi.waitFor(() => expect(folders()).toEqual(['/shop', '/blog']))
  listAgents.mockRestore()
})

test.each([
  ['an OpenCode that is not ours', { requiresManualRestart: true }, 'warning', ['restart.external'], []],
  [
    'a refusal',
    () => Response.json({ error: 'Busy' }, { status: 503 }),
    'failure',
    ['restart.restartFailed', expect.objectContaining({ message: 'Busy' })],
    ['Failed to reload configuration. Please try again.'],
  ],
] as const)('the user is told of %s', async (_, answer, kind, [key, ...reason], notices) => {
  vi.useFakeTimers()
  server.answers['POST /api/config/reload'] = answer
  const restart = restartOpenCode((text) => text)
  // Long enough to pass the 2,000 ms for which the notice of a failed reload stays up.
  await vi.advanceTimersByTimeAsync(5_000)
  await restart
  vi.useRealTimers()
  expect(toast[kind]).toHaveBeenCalledExactlyOnceWith(`settings.morvalen.opencodeCli.${key}`, ...reason)
  // The translator passed in returns its key, so texts made with it start with "settings." and
  // drop out. What remains is what the reload translates itself.
  const shown = toast.loading.mock.calls.map(([text]) => text).filter((text) => !text.startsWith('settings.'))
  expect([...new Set(shown)]).toEqual(notices)
  await vi.waitFor(() => expect(toast.dismiss).toHaveBeenCalled())
})

test('agents at work are stopped only after a yes', async () => {
  useSessionStatusStore.setState({ activeSessionIds: new Set(['ses_1']) })
  // This answer ends the restart before any wait for health and without the pause after a failure,
  // so real timers will do.
  server.answers['POST /api/config/reload'] = { requiresManualRestart: true }
  const declined = restartOpenCode((text) => text)
  // Answered without awaiting anything, so the question has to be open by the time the call has
  // returned its promise.
  confirmQuestion.answer(false)
  await declined
  expect(server.calls()).toEqual([])
  const confirmed = restartOpenCode((text) => text)
  confirmQuestion.answer(true)
  await confirmed
  expect(server.calls()).toContain('POST /api/config/reload')
})
