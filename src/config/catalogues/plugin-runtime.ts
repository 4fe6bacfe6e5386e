/*
 * Asks OpenCode for its plugins and turns the answers into `PluginRuntimeState`, where a `kind`
 * tells the variants apart and absent details have fixed values. Listing and checking share that
 * conversion, while updating returns nothing, so a caller has to list again to see the effect.
 * Failures reach the caller as rejections.
 */
import type { PluginInfo } from '@opencode/client'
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
  const { data } = await runOpenCodeOperation('plugin.check', () => opencodeClient.clientFor(directory).plugin.check())
  return data.map(toRuntimeState)
}

export async function updatePlugin(target: string, directory: Directory): Promise<void> {
  await runOpenCodeOperation('plugin.update', () => opencodeClient.clientFor(directory).plugin.update({ targets: [target] }))
}

function toRuntimeState({ source, state }: PluginInfo): PluginRuntimeState {
  if (state.status === 'active') return { source: readSource(source), state: { kind: 'active' } }
  // Whatever is not active counts as failed.
  return { source: readSource(source), state: { kind: 'failed', error: state.error, ref: state.ref ?? null } }
}

function readSource(source: PluginInfo['source']): PluginRuntimeState['source'] {
  if (source.type === 'local') return { kind: 'local', path: source.path }
  // Every source that is neither local nor a package ends up as built in, without further details.
  if (source.type !== 'package') return { kind: 'builtin' }
  const { target, version = null, outdated = false, updating = false } = source
  return { kind: 'package', target, version, outdated, updating }
}
