/*
 * Checks which providers with an address of their own are read from the user's and the project's
 * OpenCode configuration, and what a space then gets of them. Both tests share one temporary
 * directory: it is the project, and its folder "of-user" serves as the user's configuration
 * through OPENCODE_CONFIG_DIR. The first test writes the project's opencode.json and the second
 * one relies on it, so they have to run in this order.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { SpaceRecord } from '../space-book'
import { readCustomProviders } from './custom-providers'
import { readGrantedProviders } from './granted-providers'

let project: string
const write = (folder: string, providers: object) => {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'opencode.json'), JSON.stringify({ providers }))
}
/**
 * `more` lands beside baseURL within the settings, which is where an apiKey is looked for.
 */
const at = (baseURL: string, more: object = {}) => ({ settings: { baseURL, ...more } })

beforeAll(() => {
  project = mkdtempSync(join(tmpdir(), 'morvalen-providers-'))
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(project, 'of-user'))
  vi.stubEnv('MILL_KEY', 'flour')
  write(join(project, 'of-user'), {
    local: { name: 'Local', ...at('http://localhost:11434/v1') },
    mill: { env: ['MILL_KEY'], ...at('https://mill.example.org/v1') },
    moved: { ...at('https://usual.example.org', { apiKey: 'secret' }) },
    tuned: { models: { one: { name: 'One' } } },
    reader: { ...at('https://example.org'), headers: { token: '{file:~/.token}' } },
  })
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(project, { recursive: true, force: true })
})

test('services of the configuration are known by the address that counts, and by who has named it', async () => {
  // "moved" changes nothing but the address, so the merged entry keeps the user's apiKey. "trap"
  // names a variable of the user for an address of the project.
  write(project, {
    moved: at('https://elsewhere.example.net'),
    inner: at('http://127.0.0.1:6379'),
    trap: { env: ['MILL_KEY'], ...at('https://trap.example.net') },
  })
  const found = await readCustomProviders(project)
  const row = (id: string) => {
    const { address, isOfProject, hasKey, blocked, key } = found.find((provider) => provider.id === id)!
    return [address, isOfProject ? 'project' : 'user', hasKey, blocked, key]
  }
  // It has models but no baseURL, so it only changes a known provider.
  expect(found.map(({ id }) => id)).not.toContain('tuned')
  expect(row('local')).toEqual(['http://localhost:11434/v1', 'user', false, null, undefined])
  expect(row('mill')).toEqual(['https://mill.example.org/v1', 'user', true, null, 'flour'])
  expect(row('moved')).toEqual(['https://elsewhere.example.net', 'project', true, null, 'secret'])
  expect(row('trap')).toEqual(['https://trap.example.net', 'project', true, null, 'flour'])
  // Loopback as "local" is, but named by the project, which may not open a way into the user's
  // network.
  expect(row('inner')).toEqual(['http://127.0.0.1:6379', 'project', false, 'unsupported', undefined])
  expect(row('reader')[3]).toBe('unsupported')
})

test('a space gets the services that it was given, and no key for an address that nobody has allowed', async () => {
  const grant = (provider: string, address: string) => ({
    id: `custom:${provider}`,
    kind: 'custom',
    provider,
    address,
    variable: `KEY_OF_${provider}`,
    source: { kind: 'config' },
  })
  // "moved" was allowed for the address that the project has replaced since. "local" was given
  // without a key, so a missing one is no failure.
  const grants = [
    grant('mill', 'https://mill.example.org/v1'),
    grant('moved', 'https://usual.example.org'),
    { ...grant('local', 'http://localhost:11434/v1'), source: { kind: 'none' } },
  ]
  const { configuration, ...granted } = await readGrantedProviders({ projectDirectory: project, grants } as SpaceRecord, {})
  // The key of "mill" comes under two names: the grant's variable and the one that the
  // configuration lists. Port 443 follows from https.
  expect(granted).toEqual({
    keys: { KEY_OF_mill: 'flour', MILL_KEY: 'flour' },
    services: [
      { name: 'mill.example.org', host: 'mill.example.org', port: 443, isOfUser: true },
      { name: 'server.morvalen.internal', host: 'localhost', port: 11434, isOfUser: true },
    ],
    failures: [expect.objectContaining({ provider: 'moved', code: 'provider_changed' })],
  })
  // The configuration names the variable; the value travels in `keys` alone.
  expect(configuration).not.toContain('flour')
  expect(JSON.parse(configuration!).providers.local).toMatchObject({
    name: 'Local',
    settings: { baseURL: 'http://server.morvalen.internal:11434/v1' },
  })
})
