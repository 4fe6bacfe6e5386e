import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFolderServices } from '../opencode/folder-services'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import type { Services } from '../services'
import { takeEffect } from './take-effect'

let disk: string
beforeEach(async () => {
  disk = await realpath(await mkdtemp(join(tmpdir(), 'effect-')))
  vi.useFakeTimers()
})
afterEach(async () => {
  vi.useRealTimers()
  await rm(disk, { recursive: true, force: true, maxRetries: 3 })
})

const change = { event: 'agent.updated', directory: '/project', path: '/project/.opencode/agents/a.md' } as const

function openServices(own: Record<string, unknown>, openCodeUrl: string | null = 'http://opencode') {
  const answers: Record<string, unknown> = { '/api/session/active': { data: {} }, ...own }
  const asked: string[] = []
  const published: { type: string; data?: object }[] = []
  let hear: (event: OpenCodeEvent) => void = () => {}
  const services = {
    environment: { openCodeUrl },
    stream: { publish: (event: { type: string }) => void published.push(event) },
    openCode: {
      state: () => ({}),
      onGap() {},
      onEvent: (listener: typeof hear) => {
        hear = listener
        return () => (hear = () => {})
      },
      request: async (path: string, { method = 'GET', directory }: { method?: string; directory?: string }) => {
        asked.push(`${method} ${path} ${directory}`)
        if (method === 'DELETE') return new Response(null, { status: 204 })
        return path in answers ? Response.json(answers[path]) : new Response('', { status: 500 })
      },
    },
  } as unknown as Services
  services.folders = createFolderServices(services)
  const tell = (type: string) => hear({ type, location: { directory: '/project' } } as OpenCodeEvent)
  return { services, asked, published, tell }
}

test.each([
  ['reads this folder', { '/api/config': [{ type: 'directory', path: '/project/.opencode' }] }, {}],
  ['reads the files of another machine', { '/api/config': [{ type: 'directory', path: '/home/other' }] }, { requiresManualRestart: true }],
  ['cannot be asked', {}, { requiresManualRestart: true }],
])('an OpenCode that %s', async (_name, answers, expected) => {
  const { services, asked } = openServices(answers)
  expect(await takeEffect(services, change)).toEqual(expected)
  expect(asked).toContain('DELETE /api/debug/location /project')
})

test.each([
  ['uses', ['/project/.claude/skills/bake/SKILL.md'], {}],
  ['does not know', ['/project/.agents/skills/bake/SKILL.md'], { requiresManualRestart: true }],
])('an OpenCode that %s a skill of another tool', async (_name, paths, expected) => {
  const folder = join(disk, 'project/.claude/skills')
  await mkdir(join(folder, 'bake'), { recursive: true })
  await writeFile(join(folder, 'bake/SKILL.md'), '')
  const { services } = openServices({ '/api/config': [], '/api/skill': { data: paths.map((path) => ({ path: join(disk, path) })) } })
  expect(await takeEffect(services, { event: 'skill.updated', directory: join(disk, 'project'), path: folder })).toEqual(expected)
})

test('an OpenCode that reads an agent behind a link', async () => {
  await mkdir(join(disk, 'opencode/agents'), { recursive: true })
  await writeFile(join(disk, 'mine.md'), '')
  const path = join(disk, 'opencode/agents/a.md')
  await symlink(join(disk, 'mine.md'), path)
  const { services } = openServices({ '/api/config': [{ type: 'directory', path: join(disk, 'opencode') }] })
  expect(await takeEffect(services, { ...change, path })).toEqual({})
})

test('a change for every folder reaches all that OpenCode has open', async () => {
  const open = [{ directory: '/a' }, { directory: '/b' }]
  const { services, asked } = openServices({ '/api/debug/location': open, '/api/config': [{ path: '/' }] })
  expect(await takeEffect(services, { ...change, directory: null })).toEqual({})
  expect(asked).toEqual(expect.arrayContaining(['DELETE /api/debug/location /a', 'DELETE /api/debug/location /b']))
})

test('the other windows hear of it once: from OpenCode, or else from here', async () => {
  const { services, published, tell } = openServices({}, null)
  await takeEffect(services, change)
  tell('agent.updated')
  vi.runAllTimers()
  expect(published).toEqual([])
  await takeEffect(services, change)
  tell('command.updated')
  vi.runAllTimers()
  expect(published).toMatchObject([{ type: 'agent.updated', data: {}, location: { directory: '/project' } }])
})
