import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { choosePreviewCommand } from './preview-command'

const scripts = { build: 'x', dev: 'x' }

it.each([
  [
    'the lock file',
    { 'package.json': JSON.stringify({ scripts }), 'bun.lock': ' ', 'yarn.lock': 'x', 'package-lock.json': 'x' },
    'yarn dev',
  ],
  [
    'what the package says',
    { 'package.json': JSON.stringify({ scripts, packageManager: 'PNPM@9.1.0' }), 'yarn.lock': 'x' },
    'pnpm run dev',
  ],
  ['npm without either', { 'package.json': JSON.stringify({ scripts: { start: 'x' } }) }, 'npm run start'],
  [
    'only this machine for plain pages',
    { 'package.json': '{ broken', 'index.html': '<p>' },
    'python3 -I -m http.server 8001 --bind 127.0.0.1',
  ],
  ['nothing to show', { 'package.json': JSON.stringify({ scripts: { build: 'x' } }) }, undefined],
])('starts a preview with %s', async (_what, files, command) => {
  const found = await choosePreviewCommand(
    [],
    async (name) => (files as Record<string, string>)[name] ?? '',
    async () => 8001,
  )
  expect(found?.command).toBe(command)
})

it("takes the project's own action before all else", async () => {
  const action = { id: 'web', name: 'Website', command: 'make web', openUrl: 'localhost:3000' }
  expect(
    await choosePreviewCommand(
      [{ ...action, source: 'shared' } as never],
      async () => '',
      async () => 8001,
    ),
  ).toMatchObject({ actionId: 'web', command: 'make web' })
})

it('serves plain pages without running what lies beside them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'preview-'))
  writeFileSync(join(folder, 'http.py'), 'print("Ran instead")')
  const found = await choosePreviewCommand(
    [],
    async (name) => (name === 'index.html' ? '<p>' : ''),
    async () => 8001,
  )
  // The help is written by the server that would start.
  const { stdout } = spawnSync(`${found?.command} --help`, { cwd: folder, shell: true, encoding: 'utf8' })
  rmSync(folder, { recursive: true })
  expect(stdout).toMatch(/^usage: .*--bind/s)
})
