/*
 * Works out the agents of a location by laying definitions over one another: the built-in ones,
 * then those of the config documents, then the files in the agents folders. A later layer changes
 * an agent of the same name or adds a new one. Rules are never replaced but appended, and since
 * the last match decides, the order in which the lists are joined decides what an agent may do.
 */
import { join } from 'node:path'
import type { AgentInfo, PermissionRuleset } from '@opencode/client'
import type { z } from 'zod'
import { definedOnly } from '../../../src/lib/defined-only'
import type { AgentLocation } from '../kernel'
import { demonstrationCommands } from '../scripts/demonstration-commands'
import { agentSchema, configDirectories, readConfigDocuments } from './config-documents'
import { readDefinitions } from './definition-files'
import { parseModelReference } from './model-reference'

type AgentDefinition = z.output<typeof agentSchema>

/** What every agent may do. The last rule that matches decides. */
const commonRules: PermissionRuleset = [
  { action: '*', resource: '*', effect: 'allow' },
  { action: 'external_directory', resource: '*', effect: 'ask' },
  { action: 'read', resource: '*.env', effect: 'ask' },
  { action: 'read', resource: '*.env.*', effect: 'ask' },
  { action: 'read', resource: '*.env.example', effect: 'allow' },
  { action: 'shell', resource: '*', effect: 'ask' },
  // The programs that the demonstration writes itself, word for word.
  ...demonstrationCommands.map((command) => ({ action: 'shell', resource: command, effect: 'allow' as const })),
]

/**
 * These come after the shared rules and so win over them. For a shell command under plan, the
 * shared list says allow, then ask, and this one ends with deny. Rules that a config gives to plan
 * itself come later still and can loosen it.
 */
const readOnlyRules: PermissionRuleset = [
  { action: 'edit', resource: '*', effect: 'deny' },
  { action: 'shell', resource: '*', effect: 'deny' },
]

const builtIn: Record<string, AgentDefinition> = {
  build: { mode: 'primary', description: 'Changes files and runs commands. Asks before it runs one.' },
  plan: { mode: 'primary', description: 'Reads and plans, but changes nothing.', permissions: readOnlyRules },
  general: { mode: 'subagent', description: 'Works on one task of its own and reports back.' },
  explore: { mode: 'subagent', description: 'Finds its way through a project quickly, without changing it.', permissions: readOnlyRules },
  title: { mode: 'primary', hidden: true, description: 'Names sessions.', permissions: readOnlyRules },
}

export async function readAgents(location: AgentLocation): Promise<AgentInfo[]> {
  const documents = await readConfigDocuments(location)
  // Rules of the documents follow the common ones, so a document that allows shell lifts the
  // question for build, while plan still denies it.
  const shared = [...commonRules, ...documents.flatMap((document) => document.permissions ?? [])]
  // The map is new for each call; definitions are laid over it without changing the built-in ones.
  const definitions = new Map(Object.entries(builtIn))
  const define = (name: string, definition: AgentDefinition) => definitions.set(name, merge(definitions.get(name), definition))

  for (const document of documents) {
    for (const [name, definition] of Object.entries(document.agents ?? {})) define(name, definition)
  }
  for (const folder of configDirectories(location)) {
    for (const { name, fields, text } of await readDefinitions(join(folder, 'agents'))) {
      // The text of a file becomes the system prompt and wins over a field of that name; an empty
      // text leaves the field as it is. A file that doesn't fit the schema throws, and then no
      // agents are returned.
      define(name, agentSchema.parse({ ...fields, ...(text ? { system: text } : {}) }))
    }
  }
  // Disabled ones are dropped only after all layers are merged, so that a config can switch off a
  // built-in agent by its name.
  return [...definitions].filter(([, definition]) => !definition.disabled).map(([name, definition]) => describe(name, definition, shared))
}

export async function defaultAgentName(location: AgentLocation): Promise<string> {
  // The last document that names a default wins.
  const wanted = (await readConfigDocuments(location)).findLast((document) => document.default_agent)?.default_agent
  const usable = (await readAgents(location)).filter((agent) => agent.mode !== 'subagent' && !agent.hidden)
  // The wanted name counts only if that agent can lead a session. With 'explore', a subagent, the
  // first usable one is taken instead: 'build', as a map keeps its order, or 'plan' if build is
  // disabled. The name 'build' is also returned when none is usable.
  return usable.find((agent) => agent.id === wanted)?.id ?? usable[0]?.id ?? 'build'
}

/** A later definition changes the fields it names; its rules come after the earlier ones. */
function merge(earlier: AgentDefinition | undefined, later: AgentDefinition): AgentDefinition {
  const permissions = [...(earlier?.permissions ?? []), ...(later.permissions ?? [])]
  // The joined rules must come last in the object, or the later definition's own list would
  // replace them.
  return { ...earlier, ...definedOnly(later), ...(permissions.length > 0 ? { permissions } : {}) }
}

/**
 * Empty optional fields are left out rather than set to undefined. An agent without a mode becomes
 * 'all', so it can also be the default. The shared rules go first, which lets its own override
 * them.
 */
function describe(name: string, definition: AgentDefinition, shared: PermissionRuleset): AgentInfo {
  const { description, system, color, steps, mode, hidden, request, permissions } = definition
  const model = parseModelReference(definition.model)
  return {
    id: name,
    name,
    ...(model ? { model } : {}),
    request: { settings: request?.settings ?? {}, headers: request?.headers ?? {}, body: request?.body ?? {} },
    ...(system ? { system } : {}),
    ...(description ? { description } : {}),
    mode: mode ?? 'all',
    hidden: hidden ?? false,
    ...(color ? { color } : {}),
    ...(steps ? { steps } : {}),
    permissions: [...shared, ...(permissions ?? [])],
  }
}
