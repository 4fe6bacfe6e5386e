/*
 * Finds the configuration that holds for a folder and checks its form. A location becomes a list
 * of paths in order of priority, lowest first, and each path is read and parsed or counts as
 * missing. `readConfigEntries` hands out documents as they were written, while
 * `readConfigDocuments` passes them through the schemas below. Nothing is merged here: callers go
 * through the list in order and let later entries win. The schemas forgive mistakes piece by
 * piece, so one wrong field does not cost the whole document.
 */
import { homedir } from 'node:os'
import { join, relative, sep } from 'node:path'
import type { ConfigEntry } from '@opencode/client'
import { parse, type ParseError } from 'jsonc-parser'
import { z } from 'zod'
import { isRecord } from '../../../src/lib/is-record'
import { readRegularFile } from '../../storage/regular-file'
import type { AgentLocation } from '../kernel'
import { isDirectory } from '../projects/is-directory'

// OpenCode's configuration lies in the user's own folder and in the project: in every folder from the project's root
// down to the one at work. The lower a folder, the more it counts.

export type ConfigDocument = z.output<typeof documentSchema> & { path: string }

export function userConfigDirectory(): string {
  // This replaces the whole path, whereas `XDG_CONFIG_HOME` is only the parent of `opencode`. An
  // empty value counts as not set.
  if (process.env.OPENCODE_CONFIG_DIR) return process.env.OPENCODE_CONFIG_DIR
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode')
}

/** The folders that may hold configuration, lowest first: the user's, then `.opencode` of each project folder. */
export function configDirectories(location: AgentLocation): string[] {
  return [userConfigDirectory(), ...projectFolders(location).map((folder) => join(folder, '.opencode'))]
}

/**
 * From the project's root down to the folder at work. With the project in `/a` and work in
 * `/a/b/c` this gives `/a`, `/a/b` and `/a/b/c`.
 */
export function projectFolders({ directory, project }: AgentLocation): string[] {
  const below = relative(project.directory, directory)
  // Without a real project, at its root, or outside it there is no way down to follow, and the
  // folder stands alone.
  if (project.id === 'global' || below === '' || below.startsWith('..')) return [directory]
  const folders = [project.directory]
  for (const part of below.split(sep)) folders.push(join(folders.at(-1)!, part))
  return folders
}

export function documentPaths(location: AgentLocation): string[] {
  // In each project folder `.opencode` comes after the folder itself and so counts more; likewise
  // `opencode.jsonc` after `opencode.json`. Three project folders make seven places and fourteen
  // paths.
  const folders = [userConfigDirectory(), ...projectFolders(location).flatMap((folder) => [folder, join(folder, '.opencode')])]
  return folders.flatMap((folder) => [join(folder, 'opencode.json'), join(folder, 'opencode.jsonc')])
}

/** Documents and the folders where definitions are looked for, from the lowest priority to the highest. */
export async function readConfigEntries(location: AgentLocation): Promise<ConfigEntry[]> {
  // The files are read at the same time, but `Promise.all` keeps the order of the paths, and with
  // it the priority.
  const documents = await Promise.all(documentPaths(location).map(readDocument))
  const entries: ConfigEntry[] = documents.flatMap((found) => (found ? [{ type: 'document', path: found.path, info: found.info }] : []))
  const present = await Promise.all(
    configDirectories(location).map(async (path): Promise<ConfigEntry[]> => {
      return (await isDirectory(path)) ? [{ type: 'directory', path }] : []
    }),
  )
  // The directories stand behind all the documents, whatever folder each belongs to.
  return [...entries, ...present.flat()]
}

/** The same documents, reduced to what the agent itself acts on. What has the wrong form counts as missing. */
export async function readConfigDocuments(location: AgentLocation): Promise<ConfigDocument[]> {
  const documents = await Promise.all(documentPaths(location).map(readDocument))
  // This `parse` does not throw for a wrong field: `info` is known to be a record, and each field
  // of the schema falls back to undefined.
  return documents.flatMap((found) => (found ? [{ ...documentSchema.parse(found.info), path: found.path }] : []))
}

/** Folders of other tools in which skills are found too. */
export function sharedSkillFolders(location: AgentLocation): string[] {
  // The home folder comes first, so that the project's folders count more here too.
  return [homedir(), ...projectFolders(location)].flatMap((folder) => [
    join(folder, '.claude', 'skills'),
    join(folder, '.agents', 'skills'),
  ])
}

/** Null for one with an error: half of it would do something its author did not write. */
async function readDocument(path: string): Promise<{ path: string; info: Record<string, unknown> } | null> {
  // Most of these paths usually do not exist; a file that cannot be read is treated in the same
  // way.
  const text = await readRegularFile(path).catch(() => null)
  if (text === null) return null
  const errors: ParseError[] = []
  // A byte order mark at the start would count as an error and cost the whole document. Comments
  // are accepted by the parser without being asked for.
  const info: unknown = parse(text.toString().replace(/^\uFEFF/, ''), errors, { allowTrailingComma: true })
  // The parser returns what it could make out even after an error, so the list of errors has to be
  // looked at as well as the result.
  return errors.length === 0 && isRecord(info) ? { path, info } : null
}

// ---- what the agent reads of a document

function optional<Schema extends z.ZodType>(schema: Schema) {
  // `catch` turns a wrong value into undefined, so the object around it stays valid. A field
  // without this wrapper is required, and its absence makes the whole object invalid.
  return schema.optional().catch(undefined)
}

/** Entries by name; one with the wrong form is left out without harm to the others. */
function recordOf<Schema extends z.ZodType>(schema: Schema) {
  // The values are first taken as unknown and then checked one by one; with the schema given
  // directly to `z.record`, a single bad entry would fail them all.
  const entries = z.record(z.string(), z.unknown()).transform((record) => {
    const valid: Record<string, z.output<Schema>> = {}
    for (const [name, value] of Object.entries(record)) {
      const result = schema.safeParse(value)
      if (result.success) valid[name] = result.data
    }
    return valid
  })
  return optional(entries)
}

/**
 * Both forms end up as one string: `{ providerID: 'mill', model: 'coarse', variant: 'fast' }`
 * becomes "mill/coarse#fast".
 */
const modelSchema = z.union([
  z.string(),
  z
    .object({ providerID: z.string(), model: z.string(), variant: z.string().optional() })
    .transform((model) => `${model.providerID}/${model.model}${model.variant ? `#${model.variant}` : ''}`),
])

/**
 * The list is checked as a whole, so one rule of the wrong form makes all of `permissions` count
 * as missing.
 */
const rulesSchema = z.array(z.object({ action: z.string(), resource: z.string(), effect: z.enum(['allow', 'deny', 'ask']) }))

/**
 * Every field is optional, so a document can change one property of an agent that is defined
 * elsewhere.
 */
export const agentSchema = z.object({
  model: optional(modelSchema),
  request: optional(
    z.object({
      settings: optional(z.record(z.string(), z.unknown())),
      headers: optional(z.record(z.string(), z.string())),
      body: optional(z.record(z.string(), z.unknown())),
    }),
  ),
  system: optional(z.string()),
  description: optional(z.string()),
  mode: optional(z.enum(['subagent', 'primary', 'all'])),
  hidden: optional(z.boolean()),
  color: optional(z.string()),
  steps: optional(z.number().int().positive()),
  disabled: optional(z.boolean()),
  permissions: optional(rulesSchema),
})

/**
 * Only the template is required; without one the command is left out. Also used for definition
 * files, where the text of the file is the template.
 */
export const commandSchema = z.object({
  template: z.string(),
  description: optional(z.string()),
  agent: optional(z.string()),
  model: optional(modelSchema),
  subtask: optional(z.boolean()),
})

/**
 * A price needs both `input` and `output`; `tier` and `cache` may be missing.
 */
const costSchema = z.object({
  tier: optional(z.object({ type: z.literal('context'), size: z.number().int() })),
  input: z.number(),
  output: z.number(),
  cache: optional(z.object({ read: optional(z.number()), write: optional(z.number()) })),
})

/**
 * One variant without an `id` makes the whole list of variants count as missing.
 */
const variantSchema = z.object({
  id: z.string(),
  settings: optional(z.record(z.string(), z.unknown())),
  headers: optional(z.record(z.string(), z.string())),
  body: optional(z.record(z.string(), z.unknown())),
})

/**
 * `cost` may be one price or several, and a single one is wrapped, so readers always find a list.
 * `capabilities` counts only when all three of its parts are there.
 */
const modelDefinitionSchema = z.object({
  modelID: optional(z.string()),
  family: optional(z.string()),
  name: optional(z.string()),
  capabilities: optional(z.object({ tools: z.boolean(), input: z.array(z.string()), output: z.array(z.string()) })),
  variants: optional(z.array(variantSchema)),
  cost: optional(z.union([z.array(costSchema), costSchema.transform((cost) => [cost])])),
  disabled: optional(z.boolean()),
  limit: optional(z.object({ context: optional(z.number().int()), input: optional(z.number().int()), output: optional(z.number().int()) })),
})

const providerSchema = z.object({
  name: optional(z.string()),
  env: optional(z.array(z.string())),
  package: optional(z.string()),
  settings: optional(z.record(z.string(), z.unknown())),
  headers: optional(z.record(z.string(), z.string())),
  body: optional(z.record(z.string(), z.unknown())),
  models: recordOf(modelDefinitionSchema),
})

/**
 * A server with another `type` is left out by name. `oauth` is taken in whatever form it has.
 */
const mcpServerSchema = z.object({ type: z.enum(['local', 'remote']), disabled: optional(z.boolean()), oauth: optional(z.unknown()) })

/**
 * The literal `action` does the sorting: from a list with one `tool.use` and one `provider.use`
 * rule, only the second remains. A rule that does not fit yields an empty list, which `flatMap`
 * drops.
 */
const providerPolicySchema = z.object({ action: z.literal('provider.use'), resource: z.string(), effect: z.enum(['allow', 'deny']) })
/** The list has rules for other things than providers, too. */
const policiesSchema = optional(
  z.array(z.unknown()).transform((policies) => policies.flatMap((policy) => providerPolicySchema.safeParse(policy).data ?? [])),
)

/**
 * Keys that are not named here are dropped. Each field must be made with `optional` or `recordOf`,
 * because `readConfigDocuments` counts on `parse` not throwing.
 */
const documentSchema = z.object({
  model: optional(modelSchema),
  default_agent: optional(z.string()),
  permissions: optional(rulesSchema),
  agents: recordOf(agentSchema),
  commands: recordOf(commandSchema),
  skills: optional(z.array(z.string())),
  websearch: optional(z.union([z.literal(false), z.object({ provider: z.string() })])),
  plugins: optional(z.array(z.union([z.string(), z.object({ package: z.string() }).transform((plugin) => plugin.package)]))),
  providers: recordOf(providerSchema),
  mcp: optional(z.object({ servers: recordOf(mcpServerSchema) })),
  policies: policiesSchema,
  experimental: optional(z.object({ policies: policiesSchema })),
})
