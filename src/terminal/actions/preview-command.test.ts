/*
 * Checks which preview command is chosen, with the project's files, its actions and the port
 * handed in instead of read from a real project. The table and the action case only compare what
 * is returned. The last case runs the command in bash and fetches a file from it, so it needs
 * `python3` and a port that is free.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { choosePreviewCommand } from './preview-command'

/**
 * `build` stands first but shows no page, so a choice by mere order would be noticed.
 */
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

it('serves plain pages to this machine alone, as they are now, without running what lies beside them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'preview-'))
  writeFileSync(join(folder, 'http.py'), 'print("Ran instead")')
  writeFileSync(join(folder, 'style.css'), 'p {}')
  // Broken JSON counts as no package at all, which lets the choice go on to `index.html`.
  const files: Record<string, string> = { 'package.json': '{ broken', 'index.html': '<p>' }
  const found = await choosePreviewCommand([], async (name) => files[name] ?? '', findFreePort)
  // `exec` puts the server in the place of bash, so that the SIGINT below reaches the server
  // itself.
  const server = spawn('bash', ['-c', `exec ${found?.command}`], { cwd: folder })
  let output = ''
  server.stdout.on('data', (text) => (output += text))
  const ended = once(server, 'close')
  try {
    // Refused until the server listens; null makes `waitUntil` ask again.
    const readStyle = () => fetch(`${found?.openUrl}style.css`).catch(() => null)
    const style = await vi.waitUntil(readStyle, { timeout: 10_000 })
    expect([await style.text(), style.headers.get('cache-control')]).toEqual(['p {}', 'no-cache'])
  } finally {
    server.kill('SIGINT')
    // `close` comes after the output has ended, so the check below sees all of it.
    await ended
    rmSync(folder, { recursive: true })
  }
  expect(output).toContain('Serving HTTP on 127.0.0.1 port')
})

async function findFreePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port } = probe.address() as AddressInfo
  probe.close()
  return port
}
