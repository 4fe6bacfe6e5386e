/*
 * Checks describePlugin against state built by hand, without a store or a registry. A helper
 * supplies a runtime that is ready and files the registry's answer under the item's spec, so a
 * test states only what runs and what the registry said. The cases cover which finding wins when
 * several apply, and how a configured item is matched with a running one.
 */
import { expect, test } from 'vitest'
import type { PluginRuntimeState } from '../../../config/catalogues/plugin-runtime'
import type { PluginEntry } from '../../../config/catalogues/plugins-store'
import type { PluginRegistryResult } from '../../../contract/config'
import { describePlugin } from './plugin-status'

const entry: PluginEntry = { id: '1', spec: '@ada/clock@1.0.0', scope: 'user', parsedKind: 'npm' }
/**
 * Has a sourcePath and is therefore matched by path; the entry above has none and is matched by
 * package name.
 */
const local: PluginEntry = { id: '2', spec: './clock', scope: 'user', parsedKind: 'path', sourcePath: '/home/ada/clock' }
const source = { kind: 'package' as const, target: '@ada/clock@1.0.0', version: '1.0.0', outdated: true, updating: false }
const active = { kind: 'active' as const }

/**
 * The runtime's scope must equal the last argument, or most cases would end as loading.
 */
const describeWith = (plugins: PluginRuntimeState[], info?: Partial<PluginRegistryResult>, item = entry) =>
  describePlugin(
    item,
    {
      runtime: { kind: 'ready', scope: 'here', plugins },
      registryInfo: info ? { [item.spec]: { spec: item.spec, ...info } as PluginRegistryResult } : {},
      packageUpdates: {},
    },
    'here',
  )

test('a version that does not exist matters more than what runs still', () => {
  expect(describeWith([{ source, state: active }], { kind: 'npm-missing-version' })).toMatchObject({
    tone: 'error',
    reason: { key: 'settings.plugins.registry.banner.invalid.missingVersion' },
  })
})

test('the version that the registry knows comes before the update that OpenCode offers', () => {
  const newest = { kind: 'npm-ok' as const, name: '@ada/clock', latestVersion: '2.0.0', hasUpdate: true }
  expect(describeWith([{ source, state: active }], newest).update).toEqual({ kind: 'registry', version: '2.0.0' })
  // The same package is outdated, but without a registry answer OpenCode's offer is all there is.
  expect(describeWith([{ source, state: active }]).update).toEqual({ kind: 'opencode', target: source.target })
})

test('two repositories of one server are two plugins', () => {
  const clock: PluginEntry = { ...entry, spec: 'git+ssh://git@example.com/ada/clock.git#v2' }
  const run = (target: string) => ({ source: { ...source, target }, state: active })
  expect(describeWith([run('git+ssh://git@example.com/ada/bell.git')], { kind: 'address' }, clock).label).toBe(
    'settings.plugins.status.notReported.title',
  )
  expect(describeWith([run('git+ssh://git@example.com/ada/clock.git#v2')], { kind: 'address' }, clock).label).toBe(
    'settings.plugins.status.loaded',
  )
})

test('a plugin in a folder is known by the module that runs, and not by a neighbour of a similar name', () => {
  const run = (path: string, error?: string): PluginRuntimeState => {
    return { source: { kind: 'local', path }, state: error ? { kind: 'failed', error, ref: null } : active }
  }
  // As plain text "/home/ada/clock" is a prefix of this path; only the slash added in the
  // comparison keeps the two apart.
  expect(describeWith([run('/home/ada/clock2/index.ts')], undefined, local).label).toBe('settings.plugins.status.notReported.title')
  // The running module may be named as a file URL, whose prefix is cut before paths are compared.
  expect(describeWith([run('file:///home/ada/clock/index.ts', 'Broken')], undefined, local)).toMatchObject({
    tone: 'error',
    reason: { text: 'Broken' },
  })
})
