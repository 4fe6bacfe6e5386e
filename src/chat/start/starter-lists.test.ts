/*
 * Tests `changeProjectStarters` against a small in-memory server: changes made at once must add
 * up, and a failed step must not lose a starter.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { adding, changeProjectStarters, moving, type ProjectStarters, removing } from './starter-lists'

/**
 * Hoisted because `vi.mock` is moved above the other statements and its factory uses this object.
 */
const server = vi.hoisted(() => ({ lists: { shared: [], personal: [] } as ProjectStarters, failing: '' }))

vi.mock('../../sessions/projects/project-setup', () => {
  const answer = async (call: string) => {
    if (server.failing === call) throw new Error(`${call} failed`)
  }
  // Waits for `answer` before writing, so a failing save leaves the lists untouched.
  const save = (list: keyof ProjectStarters) => async (_project: unknown, refs: ProjectStarters['shared']) => {
    await answer(list)
    server.lists = { ...server.lists, [list]: refs }
  }
  return {
    loadProjectDraftStarters: () => answer('load').then(() => server.lists),
    saveSharedDraftStarters: save('shared'),
    saveProjectDraftStarters: save('personal'),
  }
})

const project = { id: 'p', path: '/work' }
const ref = (name: string) => ({ type: 'command', name }) as const

beforeEach(() => void Object.assign(server, { lists: { shared: [ref('team')], personal: [ref('a'), ref('b')] }, failing: '' }))

test('quick changes build on each other and on what the server has', async () => {
  const changes = [
    { personal: adding(ref('c')) },
    { personal: moving(ref('c'), ref('a')) },
    { shared: adding(ref('b')), personal: removing(ref('b')) },
  ]
  // Personal goes from a, b to a, b, c, then c, a, b, and finally c, a, while b joins the shared
  // list.
  await Promise.all(changes.map((change) => changeProjectStarters(project, change)))
  expect(server.lists).toEqual({ shared: [ref('team'), ref('b')], personal: [ref('c'), ref('a')] })
})

test.each(['load', 'shared'])('a starter stays where it is when "%s" fails while it is being shared', async (failing) => {
  const before = server.lists
  server.failing = failing
  await expect(changeProjectStarters(project, { shared: adding(ref('a')), personal: removing(ref('a')) })).rejects.toThrow('failed')
  // Compares identity: each successful save puts a new object in place, so even the removal alone
  // would show.
  expect(server.lists).toBe(before)
})
