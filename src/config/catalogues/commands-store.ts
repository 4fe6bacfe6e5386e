/*
 * Keeps the slash commands of each directory in a zustand store and changes them through the
 * configuration API. A load lists the commands, then asks for each one's config, which is merged
 * over the listed entry. Writes go through the shared catalogue with an `apply` function that
 * makes the same change to the list. Templates read from files are also noted in `templates`, so
 * that an update can tell whether the text has changed since. The store and the catalogue refer to
 * each other, which works because the store's methods touch `catalogue` only when called, after
 * the module has been evaluated.
 */
import type { CommandInfo } from '@opencode/client'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { CommandConfig, CommandConfigAnswer, ConfigScope, CopiedItem } from '../../contract/config'
import { definedOnly } from '../../lib/defined-only'
import { ServerCallError } from '../../runtime/call-server'
import { opencodeClient } from '../../runtime/opencode/client'
import { queueConfigRequest } from '../../runtime/opencode/request-limiter'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { type Catalogue, type CatalogueLists, type CatalogueWriteResult, createCatalogue, withEntry, withoutEntry } from './catalogue-store'
import { directoryOrDefault } from '../default-directory'
import { requestConfig } from '../config-requests'
import { ChangedElsewhere, EditedTexts } from './edited-texts'
import type { ForProject } from './for-project'
import { normalizeConfigModel } from '../models/model-references'
import { persistSelection } from '../choices/persisted-selection'

/** A slash command, with what its file says. */
export type CommandRecord = CommandConfig & {
  name: string
  /** Missing: no file defines it that could be changed here. */
  scope?: ConfigScope
  /**
   * A load sets it only together with `scope`; a command just created can have a scope and no
   * path.
   */
  path?: string
}

/** `copyOf`: the command that it begins as a copy of, with what no page shows. */
export type CommandDraft = CommandConfig & Pick<CommandRecord, 'name' | 'scope'> & ForProject & { copyOf?: CopiedItem }
/** Null takes a value away. */
export type CommandPatch = { [Field in keyof CommandConfig]: CommandConfig[Field] | null }

/** A folder that is left out: the one of the active project. Null: the user's own configuration. */
type Directory = string | null

export type CommandsState = {
  /** See `selectCommandsForDirectory`. */
  commandsByDirectory: CatalogueLists<CommandRecord>
  /** The commands of the active project. */
  commands: readonly CommandRecord[]
  isLoading: boolean
  /**
   * The only field that is persisted.
   */
  selectedCommandName: string | null
  commandDraft: CommandDraft | null
  setSelectedCommand(name: string | null): void
  setCommandDraft(draft: CommandDraft | null): void

  /** Answers whether the list is current. */
  loadCommands(directory?: Directory): Promise<boolean>
  getCommandByName(name: string, directory?: Directory): CommandRecord | undefined

  // The calls below fail with a text for the user.
  createCommand(draft: CommandDraft, directory?: Directory): Promise<CatalogueWriteResult>
  /**
   * A field that is missing from the patch stays as it is.
   */
  updateCommand(name: string, patch: CommandPatch, directory?: Directory): Promise<CatalogueWriteResult>
  renameCommand(name: string, newName: string, directory?: Directory): Promise<CatalogueWriteResult>
  /** `scope`: whose definition goes. */
  deleteCommand(name: string, directory?: Directory, scope?: ConfigScope): Promise<CatalogueWriteResult>
}

export const useCommandsStore = create<CommandsState>()(
  persist<CommandsState, [], [], Pick<CommandsState, 'selectedCommandName'>>(
    (set, get) => ({
      commandsByDirectory: {},
      commands: [],
      isLoading: false,
      selectedCommandName: null,
      commandDraft: null,
      setSelectedCommand: (selectedCommandName) => set({ selectedCommandName }),
      setCommandDraft: (commandDraft) => set({ commandDraft }),

      loadCommands: (directory) => catalogue.load(directory),
      getCommandByName: (name, directory) => catalogue.find(name, directory),

      createCommand(draft, directory) {
        const { name, template = '', subagent, copyOf } = draft
        // Turns an empty form field into undefined, so that it is not sent. `subagent` must not
        // pass through here, since its `false` would be lost.
        const given = (field: 'description' | 'agent' | 'model' | 'scope') => draft[field] || undefined
        return catalogue.write(directory, {
          method: 'POST',
          path: commandPath(name),
          body: {
            template,
            description: given('description'),
            agent: given('agent'),
            model: given('model'),
            subagent,
            scope: given('scope'),
            copyOf,
          },
          notice: 'Creating command configuration…',
          // `copyOf` and `projectPath` only describe how to create the command, so they are kept
          // out of the record.
          apply: (commands) => changeCommand(commands, name, definedOnly({ ...draft, copyOf: undefined, projectPath: undefined })),
        })
      },

      async updateCommand(name, { description, agent, model, template, subagent }, given) {
        // Resolved once before anything is awaited, so that the check, the write and the reload
        // concern the same project even if the user switches meanwhile.
        const directory = directoryOrDefault(given)
        const body = { description, agent, model, template, subagent }
        // A missing template counts as '', just as `readCommand` notes it, so the two compare as
        // equal. Any failed request gives null, which `EditedTexts` takes to mean that there is no
        // text: nothing is compared, and after the write the noted text is dropped.
        const read = () =>
          fetchConfig(name, directory).then(
            ({ config }) => config.template ?? '',
            () => null,
          )
        try {
          // With 'A' noted and 'B' now in the file, saving 'C' fails once and notes 'B'; saving
          // 'C' again goes through. A patch without a template, or with null, is written without
          // this check.
          return await templates.save(templateKey(name, directory), template ?? undefined, read, () =>
            catalogue.write(directory, {
              method: 'PATCH',
              path: commandPath(name),
              body,
              notice: 'Updating command configuration…',
              apply: (commands) => changeCommand(commands, name, body),
            }),
          )
        } catch (error) {
          // So that the page can show the other text.
          if (error instanceof ChangedElsewhere) await catalogue.load(directory, { force: true })
          // The reload saves nothing, so the caller still has to learn of the failure.
          throw error
        }
      },

      async renameCommand(name, newName, directory) {
        const result = await catalogue.write(directory, {
          method: 'PATCH',
          path: commandPath(name),
          body: { renameTo: newName },
          notice: 'Updating command configuration…',
          // The entry keeps its position and its other fields, `path` included.
          apply: (commands) => commands.map((command) => (command.name === name ? { ...command, name: newName } : command)),
        })
        // Looked up after the write, because the user may have selected something else meanwhile.
        // A failed write never gets here.
        if (get().selectedCommandName === name) set({ selectedCommandName: newName })
        return result
      },

      async deleteCommand(name, directory, scope) {
        const result = await catalogue.write(directory, {
          method: 'DELETE',
          path: commandPath(name),
          query: { scope },
          notice: 'Deleting command configuration…',
          apply: (commands) => withoutEntry(commands, name),
        })
        // A definition of the same name from another scope may still be listed; the selection then
        // stays.
        if (get().selectedCommandName === name && !get().getCommandByName(name, directory)) set({ selectedCommandName: null })
        return result
      },
    }),
    persistSelection('commands-store', 'selectedCommandName'),
  ),
)

/** Lays the given fields over the command; null takes a value away. */
function changeCommand(commands: readonly CommandRecord[], name: string, fields: CommandPatch): CommandRecord[] {
  // Undefined fields are dropped so that they don't cover known values, and null becomes undefined
  // so that `definedOnly` removes the field. Laying `{ model: null, agent: undefined }` over `{
  // model: 'acme/a', agent: 'b' }` leaves `{ agent: 'b' }`. Empty strings and `false` survive.
  const given = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([field, value]) => [field, value ?? undefined])
  const known = commands.find((command) => command.name === name)
  // `name` comes last, so no field can replace it. An unknown name gives a new entry made of the
  // given fields alone.
  return withEntry(commands, definedOnly({ ...known, ...Object.fromEntries(given), name }))
}

function commandPath(name: string): string {
  // A name may contain slashes: `team/ship` becomes `team%2Fship` and stays one path segment.
  return `/api/config/commands/${encodeURIComponent(name)}`
}

// ---- the lists

const catalogue: Catalogue<CommandRecord, 'commandsByDirectory'> = createCatalogue<CommandRecord, 'commandsByDirectory', 'commands'>({
  store: useCommandsStore,
  byDirectory: 'commandsByDirectory',
  current: 'commands',
  // `readCommand` handles its own failures, so one unreadable command doesn't spoil the list; only
  // a failed listing makes the read fail.
  async read(directory, signal) {
    const listed = await discover(signal, (limited) => opencodeClient.listCommands(directory, limited))
    return { entries: await Promise.all(listed.map((command) => readCommand(command, directory, signal))) }
  },
  loadFailure: 'Failed to load commands:',
  attempts: 3,
  pauseStep: 200,
  changes: { scope: 'commands', source: 'useCommandsStore' },
  refreshTexts: {
    text: 'Refreshing commands…',
    failureText: 'OpenCode refresh failed. Please retry refreshing configuration manually.',
    log: '[CommandsStore] Failed to refresh configuration after OpenCode restart:',
  },
})

export const {
  select: selectCommandsForDirectory,
  invalidate: invalidateCommandsCache,
  refreshWhenRestarted: refreshCommandsAfterRestart,
  refresh: refreshCommands,
} = catalogue

/**
 * In milliseconds, for each request on its own.
 */
const longestRequest = 30_000

/** A hundred commands are asked for in turn, so that the window's other requests get through. */
function discover<Answer>(signal: AbortSignal, request: (limited: AbortSignal) => Promise<Answer>): Promise<Answer> {
  // The timeout is created inside the queued function, so that waiting for a turn doesn't use it
  // up.
  return queueConfigRequest(() => request(AbortSignal.any([signal, AbortSignal.timeout(longestRequest)])))
}

async function fetchConfig(name: string, directory: string | null, signal?: AbortSignal): Promise<CommandConfigAnswer> {
  // The cast checks nothing at runtime.
  return (await requestConfig(`${commandPath(name)}/config`, { directory, signal })) as CommandConfigAnswer
}

const templates = new EditedTexts()
/**
 * JSON keeps the null directory apart from a folder named "null", and no directory and name can
 * run together into another pair's key.
 */
const templateKey = (name: string, directory: string | null) => JSON.stringify([directory, name])
// Texts noted from one server must not be compared with those of another.
registerRuntimeReset('caches', () => {
  templates.forget()
  // Its original is not there.
  useCommandsStore.setState(({ commandDraft }) => ({ commandDraft: commandDraft && { ...commandDraft, copyOf: undefined } }))
})

/** OpenCode lists little more than names. The rest stands in the command's file, or in a configuration that only OpenCode finds. */
async function readCommand(command: CommandInfo, directory: string | null, signal: AbortSignal): Promise<CommandRecord> {
  const { name } = command
  try {
    const { config, scope, path: file } = await discover(signal, (limited) => fetchConfig(name, directory, limited))
    // No template is noted on this path, so a later update has nothing to compare with and writes
    // at once.
    if (!scope || !file) return { ...command, ...(await readFromConfiguration(name, directory)) }
    templates.note(templateKey(name, directory), config.template ?? '')
    // The file's values win over the listed ones, but a field it lacks doesn't erase the listed
    // one: `team/ship` keeps its description 'Ships'.
    return { ...command, ...definedOnly(config), name, scope, path: file }
  } catch (error) {
    // Failures that the server reported and cancelled loads are not logged. A timeout aborts only
    // the combined signal, so it doesn't count as a cancelled load.
    if (!(error instanceof ServerCallError) && !signal.aborted) {
      console.warn(`[CommandsStore] Failed to fetch config for command ${name}:`, error)
    }
    return command
  }
}

async function readFromConfiguration(name: string, directory: string | null): Promise<CommandConfig> {
  const { commands } = await opencodeClient.getConfig(directory)
  // `hasOwn` keeps a command named like an inherited member, such as `constructor`, from matching.
  if (!commands || !Object.hasOwn(commands, name)) return {}
  // `subtask` counts only when `subagent` is undefined; an explicit `subagent: false` wins over
  // `subtask: true`.
  const { template, description, agent, model, subtask, subagent = subtask } = commands[name]!
  return definedOnly({ template, description, agent, model: normalizeConfigModel(model), subagent })
}

/** Built-in commands come with OpenCode; the user can replace them. */
export function isBuiltInCommand({ name }: Pick<CommandRecord, 'name'>): boolean {
  // Judged by name alone, so a command with which the user replaced one of these still counts as
  // built-in.
  return name === 'init' || name === 'review'
}
