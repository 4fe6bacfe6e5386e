/*
 * Runs the two skill stores against a fake server whose answers each test replaces as it goes.
 * Together the tests cover what stays visible when a request fails, what is read again after a
 * change or in another project, and what exactly is sent.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { resetStoresForRuntimeSwitch } from '../../runtime/switch-reset'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSkillsCatalogStore } from './skills-catalog-store'
import { useSkillsStore } from './skills-store'

const skill = (name: string, renamable: boolean) => {
  // Apart from name and path, the listed skills differ only in renamable, so the first test can
  // tell by it which of them stays.
  return { name, path: `/shop/.opencode/skills/${name}/SKILL.md`, scope: 'project', source: 'opencode', sources: { md: {} }, renamable }
}
const item = { sourceId: 'near', skillDir: 'lint', skillName: 'lint' }

let server: ReturnType<typeof createFakeServer>
const store = () => useSkillsStore.getState()
const catalog = () => useSkillsCatalogStore.getState()
/**
 * Counts requests, which shows whether a load really went to the server or was answered from what
 * is held.
 */
const counted = (call: string) => server.calls().filter((one) => one === call).length

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  server = createFakeServer({
    'GET /api/config/skills': { skills: [skill('lint', true), skill('built-in', false)] },
    'GET /api/config/skills/catalog': { ok: true, sources: [{ id: 'near' }, { id: 'far' }], itemsBySource: { far: [item] } },
    'GET /api/config/skills/catalog/source': { ok: true, items: [item] },
  })
  // The stores live as long as their modules; a runtime switch empties what the test before left
  // in them.
  resetStoresForRuntimeSwitch({ runtimeKey: 'first', previousRuntimeKey: 'old', apiBaseUrl: '', previousApiBaseUrl: '' })
  useProjectsStore.setState({ projects: ['shop', 'blog'].map((id) => ({ id, path: `/${id}` })), activeProjectId: 'shop' })
})

test('while OpenCode is silent its own skills stay, and it is asked again at once', async () => {
  await store().loadSkills()
  server.answers['GET /api/config/skills'] = { skills: [], openCodeSkillsUnavailable: true }
  server.answers['POST /api/config/skills/new'] = {}
  await store().createSkill({ name: 'new', description: 'New', supportingFiles: [], instructions: '' })
  // Empty supportingFiles and instructions are left out of the body.
  expect(server.sent.find(({ call }) => call.startsWith('POST'))?.body).toEqual({ name: 'new', description: 'New' })
  // The new listing is empty, yet built-in is kept from the old one; lint, which is renamable,
  // goes.
  expect(store().skills.map(({ name }) => name)).toEqual(['built-in'])
  await store().loadSkills()
  // One request for the first load, one after creating and one for the last load, which must not
  // be content with the incomplete list.
  expect(counted('GET /api/config/skills')).toBe(3)
})

test('a deletion says which of two skills with one name is meant', async () => {
  server.answers['DELETE /api/config/skills/lint'] = {}
  await store().deleteSkill('lint', '/shop', { scope: 'user', source: 'agents' })
  expect(server.sent[0]?.query).toEqual({ directory: '/shop', scope: 'user', source: 'agents' })
})

test('skills of a source come from its own list, else from that of all sources', async () => {
  await catalog().loadCatalog()
  expect(catalog()).toMatchObject({ selectedSourceId: 'near', lastCatalogError: null })
  expect(await catalog().loadSource('near')).toBe(true)
  server.answers['GET /api/config/skills/catalog/source'] = {
    ok: false,
    error: { kind: 'authRequired', message: 'Sign in', code: 'clone-auth-failed' },
  }
  // The own list now fails, but itemsBySource of the whole catalogue has an entry for far. It has
  // none for lost, so that one fails.
  expect(await catalog().loadSource('far')).toBe(true)
  expect(await catalog().loadSource('lost')).toBe(false)
  expect(catalog()).toMatchObject({
    loadedSourceIds: { near: true, far: true },
    sourceErrors: { lost: { kind: 'authRequired', message: 'This repository needs a sign-in.' } },
    isLoadingSource: false,
  })
  // What is installed is another question in another project.
  for (const activeProjectId of ['blog', 'shop']) {
    // Each round loads far at its end, so the empty marks in the next round prove that the change
    // of project cleared them, even on coming back to shop.
    useProjectsStore.setState({ activeProjectId })
    await catalog().loadCatalog()
    expect(catalog().loadedSourceIds).toEqual({})
    await catalog().loadSource('far')
  }
})

test('a list of sources that fails leaves the one of before', async () => {
  await catalog().loadCatalog()
  server.answers['GET /api/config/skills/catalog'] = () => new Response('', { status: 502 })
  // The refresh forces a new request, which meets the 502.
  expect(await catalog().loadCatalog({ refresh: true })).toBe(false)
  const lastCatalogError = { kind: 'unknown', message: 'The server answered with an error.' }
  expect(catalog()).toMatchObject({ sources: [{ id: 'near' }, { id: 'far' }], lastCatalogError })
})

test('installing tells of conflicts, and of success even when OpenCode fails to start', async () => {
  vi.useFakeTimers()
  const request = { source: 'acme/skills', scope: 'project', selections: [{ skillDir: 'lint' }] } as const
  const error = { kind: 'conflicts', message: 'Exists', conflicts: [] }
  server.answers['POST /api/config/skills/install'] = { ok: false, error }
  // The refusal comes back with its kind and its conflicts, and installSkills resolves instead of
  // throwing.
  expect(await catalog().installSkills({ ...request, selections: [] })).toEqual({ ok: false, error })
  server.answers['POST /api/config/skills/install'] = { ok: true, skipped: [], requiresReload: true }
  // OpenCode never reports healthy, so waiting for its restart has to give up.
  server.answers['GET /api/opencode/health'] = { healthy: false }
  const install = catalog().installSkills({ ...request, selections: [...request.selections] }, { directory: '/blog' })
  // The install is started but not awaited before this, because its waiting ends only when the
  // fake clock moves; 90 seconds pass without real delay.
  await vi.advanceTimersByTimeAsync(90_000)
  expect(await install).toMatchObject({ ok: true, reloadFailed: true })
  expect(catalog()).toMatchObject({ isInstalling: false, lastInstallError: null })
  vi.useRealTimers()
})
