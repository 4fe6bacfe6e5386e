import type { McpServerConfig } from '../../config/catalogues/mcp-servers'
import type { PluginEntry } from '../../config/catalogues/plugins-store'
import type { SkillRecord } from '../../config/catalogues/skill-records'
import type { Guest } from '../../contract/extensions'
import { pathBaseName } from '../../lib/paths'
import { pluginPackageName } from '../../settings/agent/plugins/plugin-names'
import { sourcePageOf } from '../settings/source-page'
import type { CatalogComponent, CatalogEntry } from './catalog-entry'
import { isServerOf } from './catalog-servers'

/** What is set up already, whether it came from the catalog or not. */
export type SetUp = {
  servers: readonly McpServerConfig[]
  plugins: readonly PluginEntry[]
  skills: readonly SkillRecord[]
  guests: readonly Guest[]
}

type Found =
  | { kind: 'mcp'; server: McpServerConfig }
  | { kind: 'plugin'; plugin: PluginEntry }
  | { kind: 'skill'; skill: SkillRecord }
  | { kind: 'extension'; guest: Guest }

/** A component of an entry, and what there is of it. "taken": the user has something else of that name. */
export type CatalogPart = { component: CatalogComponent; found: Found | 'taken' | null }

export type EntryState = {
  /** "taken": something else stands in its place, and the rest may be there or not. */
  kind: 'unknown' | 'absent' | 'partly' | 'installed' | 'taken'
  parts: readonly CatalogPart[]
}

/** `isWhole`: nothing is missing in `setUp` because it could not be read yet. */
export function readEntryState(entry: CatalogEntry, setUp: SetUp, isWhole: boolean): EntryState {
  const parts = entry.components.map((component) => ({ component, found: findComponent(entry.id, component, setUp) }))
  const count = parts.filter(({ found }) => found).length
  if (parts.some(({ found }) => found === 'taken')) return { kind: 'taken', parts }
  if (count === parts.length) return { kind: 'installed', parts }
  return { kind: !isWhole ? 'unknown' : count === 0 ? 'absent' : 'partly', parts }
}

/** The catalog sets everything up for all projects: what a single one has is left alone. */
function findComponent(entryId: string, component: CatalogComponent, { servers, plugins, skills, guests }: SetUp): CatalogPart['found'] {
  if (component.kind === 'mcp') {
    const server = servers.find(({ name }) => name === entryId)
    if (!server) return null
    return server.scope === 'user' && isServerOf(component, server) ? { kind: 'mcp', server } : 'taken'
  }
  if (component.kind === 'plugin') {
    const plugin = plugins.find(({ spec, scope }) => scope === 'user' && pluginPackageName(spec) === pluginPackageName(component.spec))
    return plugin ? { kind: 'plugin', plugin } : null
  }
  if (component.kind === 'skill') {
    // A project's skill hides the one of this name that all projects have.
    const skill = skills.find(({ name }) => name === skillNameOf(component.subpath))
    return skill ? (skill.scope === 'user' ? { kind: 'skill', skill } : 'taken') : null
  }
  const guest = guests.find(({ id }) => id === component.guestId)
  const page = sourcePageOf({ source: 'git', origin: { url: component.gitUrl } })
  return guest ? (sourcePageOf(guest) === page ? { kind: 'extension', guest } : 'taken') : null
}

/** A skill is called as its folder. */
export function skillNameOf(subpath: string): string {
  return pathBaseName(subpath)
}
