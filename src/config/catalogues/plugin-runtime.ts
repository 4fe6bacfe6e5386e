import type { PluginInfo } from '@opencode-ai/client'
import { requestOpenCode } from '../../runtime/opencode/api-client'
import { opencodeClient } from '../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../runtime/opencode/errors'

/** A plugin as OpenCode runs it. */
export type PluginRuntimeState = {
  source:
    | { kind: 'package'; target: string; version: string | null; outdated: boolean; updating: boolean }
    | { kind: 'local'; path: string }
    | { kind: 'builtin' }
  state: { kind: 'active' } | { kind: 'failed'; error: string; ref: string | null }
}

type Directory = string | null

export async function listPlugins(directory: Directory): Promise<PluginRuntimeState[]> {
  const { data } = await runOpenCodeOperation('plugin.list', () => opencodeClient.clientFor(directory).plugin.list())
  return data.map(toRuntimeState)
}

/** Looks for newer versions. */
export async function checkPlugins(directory: Directory): Promise<PluginRuntimeState[]> {
  const request = { method: 'POST', directory }
  const { data } = await requestOpenCode<{ data: PluginInfo[] }>('plugin.check', '/api/plugin/check', request)
  return data.map(toRuntimeState)
}

export async function updatePlugin(target: string, directory: Directory): Promise<void> {
  await requestOpenCode('plugin.update', '/api/plugin/update', { method: 'POST', directory, body: { targets: [target] } })
}

/** Not every OpenCode tells these. */
type PackageFacts = { version?: string; outdated?: boolean; updating?: boolean }

function toRuntimeState(plugin: PluginInfo & { ref?: string }): PluginRuntimeState {
  const source = readSource(plugin.source)
  if (plugin.status === 'active') return { source, state: { kind: 'active' } }
  return { source, state: { kind: 'failed', error: plugin.error, ref: plugin.ref ?? null } }
}

function readSource(source: PluginInfo['source'] & PackageFacts): PluginRuntimeState['source'] {
  if (source.type === 'local') return { kind: 'local', path: source.path }
  if (source.type !== 'package') return { kind: 'builtin' }
  const { package: target, version = null, outdated = false, updating = false } = source
  return { kind: 'package', target, version, outdated, updating }
}
