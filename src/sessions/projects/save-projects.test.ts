/*
 * Runs the store and its saving together against a stubbed `fetch`, to show what becomes of
 * changes that the server refuses. Saving goes on in the background after an edit, so the tests
 * poll for its outcome. The tab's storage is handed in from outside: two pages over the same map
 * stand for a reload.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ProjectsChange } from '../../contract/projects'
import { createTestBrowser } from '../../shell/test-browser'

afterEach(() => vi.unstubAllGlobals())

/** A page over the same tab, and a server that answers each change with a status. */
async function openPage(tab: Map<string, string>, answer: (changes: readonly ProjectsChange[]) => number) {
  createTestBrowser().openWindow(tab)
  const saved: string[] = []
  vi.stubGlobal('fetch', async (_address: string, { body }: RequestInit) => {
    const { changes } = JSON.parse(String(body)) as { changes: ProjectsChange[] }
    const status = answer(changes)
    // A request is taken whole or not at all: a refused one adds no path, even for the good
    // changes in it.
    if (status === 200) saved.push(...changes.flatMap((change) => (change.type === 'add' ? change.project.path : [])))
    return Response.json(status === 200 ? { success: true } : {}, { status })
  })
  const { useProjectsStore } = await import('./projects-store')
  const { createProject } = await import('./project-records')
  return {
    saved,
    add: (path: string) => useProjectsStore.getState().editProjects((projects) => [...projects, createProject(path, projects)]),
    /** What another device reads, too. */
    hearFromServer: () =>
      useProjectsStore.getState().adoptServerProjects({ projects: [], activeProjectId: null, adoptActiveProject: true }),
    shown: () => useProjectsStore.getState().projects.map(({ path }) => path),
  }
}

test.each([401, 404, 429, 502])(
  'a project that met a %i stays, and is saved once the server takes it, also after a reload',
  async (status) => {
    const tab = new Map<string, string>()
    let answers = 0
    const first = await openPage(tab, () => ((answers += 1), status))
    first.add('/new')
    await expect.poll(() => answers).toBe(1)

    const second = await openPage(tab, () => 200)
    // The server's empty list is what sets off the second sending. `/new` stays on show because
    // the unsaved change is laid over that list.
    second.hearFromServer()
    expect(second.shown()).toEqual(['/new'])
    await expect.poll(() => second.saved).toEqual(['/new'])
    // The stored entry is removed once no change is left unsaved, so another reload would send
    // nothing again.
    await expect.poll(() => tab.size).toBe(0)
  },
)

test('a change that the server will never take does not keep the others from it', async () => {
  const page = await openPage(new Map(), (changes) => {
    return changes.some((change) => change.type === 'add' && change.project.path === '/bad') ? 400 : 200
  })
  // `/one` goes out alone while the other two wait. They then go together and meet a 400, so they
  // are sent singly: `/bad` is refused and dropped, `/two` arrives.
  for (const path of ['/one', '/bad', '/two']) page.add(path)
  await expect.poll(() => page.saved).toEqual(['/one', '/two'])
})
