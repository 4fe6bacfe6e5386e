/*
 * Exercises the plugins store against a fake server, from splitting registry requests to saving
 * plugin files. Several tests hold an answer back, act while it is pending and then release it, to
 * pin down what happens when the user changes projects or clicks twice. What the server received
 * is checked as well as what the store shows.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { createFakeServer, heldAnswer } from '../../runtime/opencode/test-server'
import { resetStoresForRuntimeSwitch } from '../../runtime/switch-reset'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { chunkPluginSpecs, pluginRegistryInfoUrl } from './plugin-requests'
import { usePluginsStore } from './plugins-store'

let server: ReturnType<typeof createFakeServer>
const store = () => usePluginsStore.getState()
const counted = (call: string) => server.calls().filter((one) => one === call).length
const entry = { id: 'e1', spec: '@acme/tool@1.0.0', scope: 'user', parsedKind: 'npm' }

beforeEach(() => {
  // The store logs the failures that it catches, and some tests cause them on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  server = createFakeServer({
    'GET /api/config/plugins': { entries: [entry], files: [] },
    'GET /api/config/plugins/registry': {
      results: [{ spec: entry.spec, kind: 'npm-ok', name: '@acme/tool', hasUpdate: true, latestVersion: '2.0.0' }],
    },
    'GET /api/plugin': {
      data: [{ id: 'a', features: {}, state: { status: 'failed', error: 'Broken' }, source: { type: 'package', target: '@acme/tool' } }],
    },
    'PATCH /api/config/plugins/entry/e1': {},
  })
  opencodeClient.reconnectToRuntimeBaseUrl()
  // Runs the resets that stores have registered, so lists, remembered file texts and running
  // updates of the previous test are gone.
  resetStoresForRuntimeSwitch({ runtimeKey: 'first', previousRuntimeKey: 'old', apiBaseUrl: '', previousApiBaseUrl: '' })
  useProjectsStore.setState({ projects: ['shop', 'blog'].map((id) => ({ id, path: `/${id}` })), activeProjectId: 'shop' })
})

test('long lists of packages go out in several requests, and commas stay where they divide', () => {
  const specs = Array.from({ length: 40 }, (_, index) => `${index}`.padStart(100, 'x'))
  // Fourteen specs of 100 characters and 13 commas make 1,413. A fifteenth would make 1,514, over
  // the limit of 1,500, so 40 specs divide into 14, 14 and 12.
  expect(chunkPluginSpecs(specs).map((chunk) => chunk.length)).toEqual([14, 14, 12])
  expect(pluginRegistryInfoUrl(['@a/b', 'c,d'], { refresh: true })).toBe('/api/config/plugins/registry?specs=%40a%2Fb,c%2Cd&refresh=true')
})

test('the newest version is named in the configuration', async () => {
  // Nothing is loaded yet, so there is no entry "e1" to update.
  expect(await store().updateToLatest('e1')).toEqual({ ok: false })
  await store().loadPlugins()
  // `loadPlugins` does not wait for the registry's facts, so the test has to.
  await vi.waitFor(() => expect(store().registryInfo[entry.spec]).toMatchObject({ latestVersion: '2.0.0' }))
  expect(store().runtime).toMatchObject({ kind: 'ready', plugins: [{ state: { kind: 'failed', error: 'Broken' } }] })
  expect(await store().updateToLatest('e1')).toMatchObject({ ok: true })
  expect(server.sent.find(({ call }) => call.startsWith('PATCH'))?.body).toEqual({ spec: '@acme/tool@2.0.0' })
})

test('the list of a project that the user has left does not show', async () => {
  const slow = heldAnswer({ entries: [entry], files: [] })
  server.answers['GET /api/config/plugins'] = slow.answer
  // Started for "/shop" and left hanging until "/blog" has been loaded.
  const load = store().loadPlugins()
  useProjectsStore.setState({ activeProjectId: 'blog' })
  server.answers['GET /api/config/plugins'] = { entries: [], files: [{ id: 'f1' }] }
  await store().loadPlugins()
  slow.release()
  // The answer for "/shop" did arrive, but for a project that is no longer active, and that counts
  // as not loaded.
  expect(await load).toBe(false)
  expect(store()).toMatchObject({ loadedDirectory: '/blog', entries: [], files: [{ id: 'f1' }], isLoading: false })
})

test('a package is updated once at a time, and a failure stays to be read', async () => {
  const slow = heldAnswer(Response.json({ message: 'No network' }, { status: 500 }))
  server.answers['POST /api/plugin/update'] = slow.answer
  const update = store().updatePackage('@acme/tool')
  // The first call marks the package as running before it first waits, so a second call at once is
  // turned away without a request.
  expect(await store().updatePackage('@acme/tool')).toBe(false)
  slow.release()
  expect(await update).toBe(false)
  expect(counted('POST /api/plugin/update')).toBe(1)
  expect(Object.values(store().packageUpdates)).toEqual([{ kind: 'failed', error: 'No network' }])
})

test('a file that was changed in an editor is not overwritten unseen', async () => {
  let content = 'old'
  server.answers['GET /api/config/plugins/file/f1'] = () => ({ id: 'f1', fileName: 'a.ts', content })
  server.answers['PUT /api/config/plugins/file/f1'] = {}
  const save = () => store().updateFile('f1', { content: 'mine' })
  await store().readFile('f1')
  content = 'theirs'
  // The text was "old" when it was read and is "theirs" at the check, so nothing is sent. After
  // that refusal the same save goes through.
  expect(await save()).toEqual({ ok: false, message: expect.stringContaining('Somebody else has changed this file') })
  expect(counted('PUT /api/config/plugins/file/f1')).toBe(0)
  expect(await save()).toMatchObject({ ok: true })
})

test('a file is saved in the project it was opened in, also when the user leaves that project at once', async () => {
  const file = { id: 'f1', fileName: 'a.ts', content: 'old' }
  server.answers['GET /api/config/plugins/file/f1'] = file
  server.answers['PUT /api/config/plugins/file/f1'] = {}
  await store().readFile('f1')
  // Holds back the reading that the check makes before the save, which leaves time to change
  // projects in between.
  const slow = heldAnswer(file)
  server.answers['GET /api/config/plugins/file/f1'] = slow.answer
  const save = store().updateFile('f1', { content: 'mine' })
  useProjectsStore.setState({ activeProjectId: 'blog' })
  slow.release()
  expect(await save).toMatchObject({ ok: true })
  // The folder of the PUT must be the one that was active when the save began.
  expect(server.sent.find(({ call }) => call.startsWith('PUT'))?.query).toMatchObject({ directory: '/shop' })
})
