import { z } from 'zod'

// OpenCode's configuration as the application edits it: agents, commands, skills, MCP servers, plugins, providers, and the
// texts that the server keeps itself. A call for a project names its folder; without one it means the user's own
// configuration. Names in a path are encoded as one segment, "/" in them leads into subfolders.

/** "project": in the project's own configuration folder; "user": in the user's. */
export const configScope = z.enum(['project', 'user'])
export type ConfigScope = z.output<typeof configScope>

/** What every change of the configuration answers. Without one of the first two it is in force already. */
export type ConfigWriteAnswer = {
  /** OpenCode is starting anew: wait until it is healthy, then read the lists again. */
  requiresReload?: true
  reloadDelayMs?: number
  /** Saved, but only the user can restart this OpenCode. */
  requiresManualRestart?: true
  reloadFailed?: true
  message?: string
  warning?: string
}

/** GET /api/config/fault: the file that OpenCode can't use, so that nothing in it counts. `code`: of the text that says why. */
export type ConfigFault = { scope: ConfigScope; path: string; reason: string; code?: string; line?: number }
export type ConfigFaultAnswer = { fault: ConfigFault | null }

const text = z.string()
const texts = z.array(text)
const flag = z.boolean()
const values = z.record(text, z.unknown())
const textValues = z.record(text, text)
/** Tokens, ms and other counts. */
const count = z.number().int().positive()

/** The same fields, each of which null takes away. */
function patchOf<Shape extends Record<string, z.ZodType>>(shape: Shape) {
  const fields = Object.entries(shape).map(([name, schema]) => [name, schema.nullish()])
  return z.object(Object.fromEntries(fields) as { [Name in keyof Shape]: z.ZodOptional<z.ZodNullable<Shape[Name]>> })
}

/** PATCH with this alone: all else stays as it is written. */
const rename = z.object({ renameTo: text })
/** POST: the item whose file the new one begins with, so that it has also what no form knows. */
/** `directory`: where the original was found, which may be another project. */
const copiedItem = z.object({ name: text, directory: text.nullable() })
export type CopiedItem = z.output<typeof copiedItem>
const copyOf = copiedItem.optional()

// ---- agents

/** The last rule that matches decides, so their order counts. */
export const permissionRule = z.object({ action: text, resource: text, effect: z.enum(['allow', 'ask', 'deny']) })
export type AgentPermissionRule = z.output<typeof permissionRule>

const agentFields = {
  mode: z.enum(['primary', 'subagent', 'all']),
  description: text,
  /** "provider/model" or "provider/model#variant" */
  model: text,
  system: text,
  steps: count,
  color: text,
  hidden: flag,
  permissions: z.array(permissionRule),
  request: z.object({ settings: values.optional(), headers: textValues.optional(), body: values.optional() }),
}
export const agentFieldNames = Object.keys(agentFields)
export const agentConfig = z.object(agentFields).partial()
export type AgentConfig = z.output<typeof agentConfig>

/** POST /api/config/agents/{name} */
export const newAgent = agentConfig.extend({ mode: agentFields.mode, scope: configScope.optional(), copyOf })
/** PATCH: `disabled` null brings a disabled agent back. */
export const agentPatch = z.union([rename, patchOf({ ...agentFields, disabled: flag })])
/** DELETE */
export const agentRemoval = z.object({ scope: configScope.optional() })

type DefinitionSource = { exists: boolean; scope?: ConfigScope; path?: string }
export type AgentOriginAnswer = { scope?: ConfigScope; sources: { md: DefinitionSource; json: DefinitionSource }; isBuiltIn: boolean }
/** GET .../config: as it is written; a built-in agent without a file answers its defaults. */
export type AgentConfigAnswer = { scope: ConfigScope | null; config: AgentConfig }
export type AgentPermissionsAnswer = Record<'global' | 'agent' | 'effective', AgentPermissionRule[]>
/** GET /api/config/disabled-agents: OpenCode does not list these. */
export type DisabledAgentsAnswer = {
  agents: { name: string; scope: ConfigScope | null; path: string | null; description?: string; isBuiltIn?: boolean }[]
}

// ---- commands

const commandFields = { template: text, description: text, agent: text, model: text, subagent: flag }
export const commandConfig = z.object(commandFields).partial()
export type CommandConfig = z.output<typeof commandConfig>

export const newCommand = commandConfig.extend({ template: text, scope: configScope.optional(), copyOf })
/** For DELETE, `scope` in the query says whose definition goes; without it the one that counts does. */
export const commandPatch = z.union([rename, patchOf(commandFields)])
/** Without scope and path for a command that no file defines. */
export type CommandConfigAnswer = { config: CommandConfig; scope: ConfigScope | null; path: string | null }

// ---- skills

/** The tool whose folders a skill lies in: OpenCode reads those of others, too. */
export const skillSource = z.enum(['opencode', 'agents', 'claude'])
export type SkillSource = z.output<typeof skillSource>

const supportingFiles = z.array(z.object({ path: text, content: text }))

export const newSkill = z.object({
  description: text,
  instructions: text.optional(),
  scope: configScope.optional(),
  source: skillSource.optional(),
  supportingFiles: supportingFiles.optional(),
  /** Only the user can call for the skill. */
  disableModelInvocation: flag.optional(),
  /** With the files beside it. */
  copyOf,
})
/** PATCH: a new name, or changes of the file. `targetPath`: where its SKILL.md goes. */
export const skillPatch = z.union([
  rename,
  z.object({ description: text, instructions: text, supportingFiles, targetPath: text, disableModelInvocation: flag }).partial(),
])
/** `isNew`: refused when there is such a file. */
export const skillFile = z.object({ content: text, isNew: flag.optional() })

export type ListedSkill = {
  name: string
  path: string
  scope: ConfigScope
  source: SkillSource
  sources: { md: { description?: string } }
  renamable: boolean
  /** The configuration keeps it from all agents, or from those that have no rule of their own for it. */
  isForbidden?: true
}
export type SkillsAnswer = { skills: ListedSkill[]; openCodeSkillsUnavailable?: true }
export type SkillDetailAnswer = Pick<ListedSkill, 'name' | 'scope' | 'source'> & {
  sources: {
    md: {
      exists: boolean
      path: string
      /** The names of the fields that the file has. */
      fields: string[]
      description?: string
      instructions?: string
      disableModelInvocation?: boolean
      supportingFiles: { path: string }[]
    }
  }
}

// ---- skill catalogue

/** `source`: an address or path of a repository, or "owner/repository". */
export const skillScan = z.object({ source: text, subpath: text.optional(), gitIdentityId: text.optional() })
export type SkillScan = z.output<typeof skillScan>

/** What an installation of these skills would write. */
export const skillPreviewRequest = skillScan.extend({ selections: z.array(z.object({ skillDir: text })).min(1) })
export type SkillPreviewRequest = z.output<typeof skillPreviewRequest>
export type SkillPreview = {
  skillDir: string
  skillName: string
  /** Another one as soon as any of its files changes. */
  version: string
  /** The SKILL.md first. Without `text`: it is no text, or a long one. */
  files: { path: string; size: number; isExecutable: boolean; text?: string }[]
}

export const skillInstallation = skillScan.extend({
  scope: configScope,
  targetSource: skillSource.optional(),
  /** With the `version` that the user has looked at, no other one is installed. */
  selections: z.array(z.object({ skillDir: text, version: text.optional() })).min(1),
  conflictPolicy: z.enum(['prompt', 'skipAll']).optional(),
  /** By skill name. */
  conflictDecisions: z.record(text, z.enum(['skip', 'overwrite'])).optional(),
})
export type SkillInstallation = z.output<typeof skillInstallation>

export type SkillCatalogSource = { id: string; label: string; source: string }
export type SkillCatalogItem = {
  sourceId: string
  skillDir: string
  skillName: string
  frontmatterName?: string
  description?: string
  installable: boolean
  /** Any skill of that name: the user may have written it. `path` is its SKILL.md. */
  installed: { isInstalled: boolean; scope?: ConfigScope; source?: SkillSource; path?: string }
  repoSource: string
  repoSubpath?: string
  gitIdentityId?: string
  warnings?: string[]
}
/** GET .../catalog/source */
export type SkillSourceAnswer = { items: SkillCatalogItem[] } & SkillSourceFacts
/** What speaks for a repository. Stars are known only of those on GitHub. */
export type SkillSourceFacts = { stars?: number; repoUpdatedAt?: string }
/** `path`: the folder that overwriting replaces as a whole. */
export type SkillConflict = { skillName: string; scope: ConfigScope; source: SkillSource; path: string }
export type SkillCatalogError = {
  /** "changed": the repository has another version by now than the one that was chosen. */
  kind: 'authRequired' | 'conflicts' | 'changed' | 'unknown'
  message: string
  code?: string
  conflicts?: SkillConflict[]
}
/** Failures are answered with status 200, too. */
export type SkillCatalogAnswer<Fields> = ({ ok: true } & Fields) | { ok: false; error: SkillCatalogError }

// ---- MCP servers

/** Null: OpenCode's default. */
export const mcpRecord = z.object({
  scope: configScope,
  type: z.enum(['local', 'remote']),
  command: texts.optional(),
  url: text.optional(),
  environment: textValues.optional(),
  headers: textValues.optional(),
  oauth: z.union([z.literal(false), values]).optional(),
  timeout: z.object({ startup: count, catalog: count, execution: count }).partial().nullish(),
  codemode: flag.nullish(),
  disabled: flag.optional(),
  protocol: text.nullish(),
})
export type McpRecord = z.output<typeof mcpRecord>
/** `isForbidden`: by a policy of the configuration. */
export type McpListAnswer = ({ name: string; isForbidden?: true } & McpRecord)[]

// ---- plugins

const pluginEntry = z.object({ spec: text.trim().min(1), options: values.nullish(), scope: configScope.optional() })
export const newPluginEntry = pluginEntry
/** `options` null clears them. */
export const pluginEntryPatch = pluginEntry.partial()
/** A plugin that comes from a repository or a web address, and not from the package registry. */
export const pluginAddress = /^(?:github|gitlab|bitbucket|gist):|^git\+|^git@[^:]+:|:\/\//i
/** OpenCode runs every script in the plugins folder. */
export const pluginFileName = /^[\w][\w.-]*\.[cm]?[jt]sx?$/i
export const newPluginFile = z.object({ fileName: text, content: text, scope: configScope })
export const pluginFile = z.object({ content: text })

export type PluginListAnswer = {
  entries: { id: string; spec: string; options?: unknown; scope: ConfigScope; parsedKind: 'npm' | 'path'; sourcePath?: string }[]
  files: { id: string; fileName: string; absolutePath: string; kind: 'file' | 'package'; scope: ConfigScope }[]
}
export type PluginFileAnswer = { id: string; fileName: string; content: string }
export type PluginRegistryResult = { spec: string } & (
  | { kind: 'npm-ok'; name: string; currentVersion?: string; latestVersion?: string; hasUpdate: boolean }
  | {
      kind:
        | 'npm-network'
        | 'npm-missing-package'
        | 'npm-missing-version'
        | 'npm-malformed'
        | 'path-ok'
        | 'path-missing'
        | 'path-unreadable'
        /** The registry has nothing to say of it. */
        | 'address'
    }
)

// ---- snippets and prompts

const snippetScope = z.enum(['global', 'project'])

export const newSnippet = z.object({
  content: text,
  aliases: texts.optional(),
  description: text.optional(),
  scope: snippetScope.optional(),
})
/** In the query `scope` says which of two with one name is meant; so it does for DELETE. */
export const snippetPatch = z.object({ content: text, aliases: texts, description: text }).partial()
export const snippetExpansion = z.object({ text })
export type SnippetAnswer = {
  name: string
  content: string
  aliases: string[]
  description?: string
  scope: 'global' | 'project'
  source: 'global' | 'project'
  filePath: string
}

/** PUT /api/magic-prompts/{id}. All of its calls answer all overrides. */
export const magicPrompt = z.object({ text })
export type MagicPromptsAnswer = { version: 1; overrides: Record<string, string> }

// ---- one text from a small model

export const smallModelRequest = z.object({
  prompt: text,
  system: text,
  directory: text.optional(),
  /** "provider/model": this one and no other. */
  model: text.optional(),
  preferredProviderID: text.optional(),
  preferredModelID: text.optional(),
  /** The text must not go to any other provider. */
  restrictToPreferredProvider: flag.optional(),
})
export type SmallModelRequest = z.output<typeof smallModelRequest>
/** `authenticatedProviders`: those that can be asked now. */
export type SmallModelAnswer = { available: boolean; authenticatedProviders: string[] }

// ---- single switches of OpenCode

/** PUT /api/config/websearch. Null: OpenCode decides; false: off; "random", or a provider's id. */
export const webSearchChoice = z.object({ selection: z.union([z.null(), z.literal(false), text.min(1)]) })
export const warmingChoice = z.object({ enabled: flag })

/** POST /api/config/reload starts OpenCode anew. With a program it is tried, and saved only when it can be used. */
export const reloadRequest = z.object({ opencodeBinary: text.optional() })

/** GET /api/config/opencode-resolution: which OpenCode is at work. */
export const openCodeResolution = z.object({
  /** Counts from the next start on; "" is the demonstration agent. */
  configured: text,
  /**
   * "address": OpenCode runs by itself, and this server was only told where. "policy", "environment": the administrator of the machine
   * or whoever started this server has named the program, and it can't be changed from here.
   */
  source: z.enum(['address', 'policy', 'environment', 'settings', 'demonstration']),
  /** The program that this server has started. */
  resolved: text.optional(),
  launchArgs: texts.optional(),
  /** A program that is installed on the server's machine. */
  detectedNow: text.optional(),
  /** Where one would be, as paths are written there. */
  example: text.optional(),
})
export type OpenCodeResolution = z.output<typeof openCodeResolution>

// ---- behaviour

export type BehaviorFileAnswer = { path: string; exists: boolean; content?: string }
/** PUT /api/behavior/agents-md. `expectedContent`: what the caller has seen; null: no file. */
export const behaviorFileChange = z.object({ content: text, expectedContent: text.nullable() })

// ---- providers

/** No "*", which would stand for all of them. */
export const providerId = text.regex(/^\w[\w.:-]*$/)
export const providerActivation = z.object({ disabled: flag })

/** What the form changes; whatever it leaves out stays as it is written. Null takes away. */
const modelChange = z
  .object({
    /** The name that the model was written under until now, when that changes. */
    formerKey: text,
    modelID: text,
    name: text,
    limit: z.object({ context: count.nullable(), output: count.nullable() }).partial().nullable(),
    capabilities: z.object({ tools: flag, input: texts, output: texts }).partial().nullable(),
    variants: z.array(z.object({ id: text, settings: values.optional(), headers: values.optional(), body: values.optional() })).nullable(),
  })
  .partial()
export type ModelChange = z.output<typeof modelChange>
export const customProvider = z
  .object({
    name: text,
    package: text,
    /** The variable that holds the key. */
    env: text.nullable(),
    /** `apiKey` is left out where the present one stays, and where OpenCode keeps the keys of this provider. */
    settings: z.object({ baseURL: text, apiKey: text }).partial(),
    headers: z.record(text, text.nullable()),
    models: z.record(text, modelChange.nullable()),
  })
  .partial()
export type CustomProvider = z.output<typeof customProvider>

/** PUT /api/provider. `formerScope`: where the provider was until now, when it moves. */
export const providerChange = z.object({
  providerID: providerId,
  scope: configScope,
  formerScope: configScope.optional(),
  /**
   * One that is switched off may have had the id before. Its headers and models are not those of the new one. Older apps don't send this,
   * but the whole form, which must not be taken for changes.
   */
  isNew: flag,
  config: customProvider,
})
export type ProviderChange = z.output<typeof providerChange>
/** `entry`: the provider as the file has it that a change is written to. It may hold keys. */
export type ProviderSourceAnswer = {
  sources: Record<ConfigScope, { exists: boolean; path?: string; entry?: Readonly<Record<string, unknown>> }>
}

/** POST /api/provider/discover-models. `apiKey` may be empty, or "{env:NAME}" for a variable of the server. */
export const modelDiscovery = z.object({
  providerID: text.optional(),
  baseURL: text,
  apiKey: text,
  headers: textValues,
  metadataProviderID: text.optional(),
  /** Services differ in how they want the key. */
  protocol: z.enum(['openai-compatible', 'openai', 'anthropic']).optional(),
})
export type ModelDiscovery = z.output<typeof modelDiscovery>
export type ModelFacts = {
  name?: string
  limit?: { context?: number; output?: number }
  capabilities?: { input?: string[]; output?: string[]; tools?: boolean }
}
/** Beside `id` stands what the service says, in `metadata` what the public catalogue knows. */
export type DiscoveredModel = { id: string; metadata?: ModelFacts } & ModelFacts

/** GET /api/config/model-catalog: the server's copy of the public catalogue, by provider and model. */
export type CatalogModel = {
  id?: string
  name?: string
  tool_call?: boolean
  reasoning?: boolean
  temperature?: boolean
  attachment?: boolean
  structured_output?: boolean
  modalities?: { input: string[]; output: string[] }
  cost?: { input?: number; output?: number; cache_read?: number; cache_write?: number }
  limit?: { context?: number; output?: number }
  knowledge?: string
  release_date?: string
  last_updated?: string
}
export type ModelCatalogAnswer = Record<string, { id?: string; models: Record<string, CatalogModel> }>
