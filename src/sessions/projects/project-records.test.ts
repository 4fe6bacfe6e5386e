/*
 * Tests how project records are read and created, and how the project list behaves inside an
 * editor. The first two tests call plain functions. The third builds a window with a stubbed
 * editor configuration and loads the modules with state only afterwards; its steps build on each
 * other, so their order matters.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { projectIdForPath } from '../../contract/projects'
import { createTestBrowser } from '../../shell/test-browser'
import { createProject, normalizeProjects } from './project-records'

// The third test leaves fake timers and a global editor configuration behind, which would reach
// whatever runs next.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('reads projects from anywhere: one for each folder, with what can be used of it', () => {
  const id = projectIdForPath('/p')
  // An object with numbered keys is not an array, so nothing in it is read.
  expect(normalizeProjects({ 0: { path: '/p' } })).toEqual([])
  // The first three entries have no usable path and drop out. "/p/" and "/p" normalize to one
  // folder, so "Second" loses to the entry before it. That one also loses its variant "high",
  // because "no model" can't be parsed and a variant counts only with a model.
  expect(
    normalizeProjects([
      null,
      { id: 'x' },
      { path: ' ' },
      {
        id: 'made up',
        path: ' /p/ ',
        label: '/p/',
        icon: ' code ',
        color: '',
        iconImage: null,
        iconBackground: 'url(x)',
        defaultAgent: ' ',
        defaultModel: 'no model',
        defaultVariant: 'high',
        addedAt: -1,
        lastOpenedAt: 5,
        sidebarCollapsed: true,
        other: 1,
      },
      { path: '/p', label: 'Second' },
      {
        path: 'C:\\w',
        label: ' W ',
        defaultModel: ' a/b/c ',
        defaultVariant: ' high ',
        iconImage: { source: 'custom', updatedAt: 1, x: 2 },
      },
    ]),
  ).toEqual([
    { id, path: '/p', label: 'p', icon: 'code', iconImage: null, lastOpenedAt: 5, sidebarCollapsed: true },
    {
      id: projectIdForPath('C:/w'),
      path: 'C:/w',
      label: 'W',
      defaultModel: 'a/b/c',
      defaultVariant: 'high',
      iconImage: { source: 'custom', updatedAt: 1 },
    },
  ])
})

test('new projects take the colours in turn, and ids that fit into addresses', () => {
  // Each project is created with those before it, since the next colour is chosen by the ones
  // already known.
  const projects = ['/ä/ö?', '/b', '/c'].reduce((known, path) => [...known, createProject(path, known)], normalizeProjects([]))
  expect(new Set(projects.map(({ color }) => color)).size).toBe(3)
  for (const { id } of projects) expect(id).toMatch(/^[\w-]+$/)
})

test('in an editor the folders of its workspace are the projects, and nothing else changes them', async () => {
  vi.stubGlobal('__VSCODE_CONFIG__', { workspaceFolders: [{ name: 'App', path: '/app/' }, { path: ' ' }, { path: '/lib' }] })
  vi.useFakeTimers()
  createTestBrowser().openWindow()
  // Whether the editor owns the projects is a plain value of this module, not a call, so the stub
  // has to be in place before the import.
  const { useProjectsStore } = await import('./projects-store')
  const { addProject, removeProject, setActiveProject } = await import('./open-projects')
  const { synchronizeFromSettings, syncVSCodeWorkspaceFolders } = await import('./synchronize-projects')
  const { uploadProjectIcon } = await import('./project-icons')
  const { setActiveRuntimeApis } = await import('../../runtime/apis')
  const labels = () => useProjectsStore.getState().projects.map(({ label }) => label)

  const [app = '', lib = ''] = useProjectsStore.getState().projects.map(({ id }) => id)
  removeProject(app)
  setActiveProject(lib)
  useProjectsStore.getState().updateProjectMeta(app, { label: 'Other' })
  synchronizeFromSettings({ projects: [], activeProjectId: null })
  // None of the four calls above took effect: both labels stand, and the first folder is still the
  // active one.
  expect([labels(), useProjectsStore.getState().activeProjectId]).toEqual([['App', 'lib'], app])
  const error = 'Custom icons are not supported in this runtime'
  // An empty file of unknown type would be refused for its type elsewhere; here those checks are
  // skipped and the runtime's own refusal comes back.
  expect(await uploadProjectIcon(app, new File([], 'x'))).toEqual({ ok: false, error })
  expect(await addProject('/new')).toBeNull()

  const folders = [
    { name: 'App', path: '/app' },
    { name: '', path: '/new' },
  ]
  // The editor answers with its whole list of folders. "/lib" is not in it, so that project goes
  // as "/new" comes.
  setActiveRuntimeApis({ vscode: { addWorkspaceFolder: async () => folders } } as never)
  expect(await addProject('/new')).toMatchObject({ path: '/new', label: 'new' })
  expect(labels()).toEqual(['App', 'new'])
  // Even with no folders given, the project added last remains.
  expect(syncVSCodeWorkspaceFolders([])).toMatchObject({ path: '/new' })
  expect(labels()).toEqual(['new'])
})
