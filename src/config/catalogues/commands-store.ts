import type { CommandInfo } from '@opencode-ai/client'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { CommandConfig, CommandConfigAnswer, ConfigScope } from '../../contract/config'
import { opencodeClient } from '../../runtime/opencode/client'
import { definedOnly } from '../../runtime/opencode/defined-only'
import { queueConfigRequest } from '../../runtime/opencode/request-limiter'
import { type Catalogue, type CatalogueLists, type CatalogueWriteResult, createCatalogue, withEntry, withoutEntry } from './catalogue-store'
import { ConfigRequestError, requestConfig } from '../config-requests'
import { formatModelReference } from '../models/model-references'
import { persistSelection } from '../choices/persisted-selection'

/** A slash command, with what its file says. */
export type CommandRecord = CommandConfig & {
  name: string
  /** Missing, as the path: no file defines it. */
  scope?: ConfigScope
  path?: string
  /** The file is in the old format. */
  legacy?: boolean
}

export type CommandDraft = CommandConfig & Pick<CommandRecord, 'name' | 'scope'>
/** Null takes a value away. */
export type CommandPatch = { [Field in keyof CommandConfig]: CommandConfig[Field] | null }

/** A folder that is left out: the one of the active project. Null: the user's own configuration. */
type Directory = string | null

export type CommandsState = {
  /** See `selectCommandsForDirectory`. */
  commandsByDirectory: CatalogueLists<CommandRecord>
  /** Those of the active project. */
  commands: readonly CommandRecord[]
  isLoading: boolean
  selectedCommandName: string | null
  commandDraft: CommandDraft | null
  setSelectedCommand(name: string | null): void
  setCommandDraft(draft: CommandDraft | null): void

  // None of these fails: false tells that it did not work, and the console says why.
  loadCommands(directory?: Directory): Promise<boolean>
  createCommand(draft: CommandDraft, directory?: Directory): Promise<boolean>
  updateCommand(name: string, patch: CommandPatch, directory?: Directory): Promise<boolean>
  deleteCommand(name: string, directory?: Directory): Promise<boolean>
  getCommandByName(name: string, directory?: Directory): CommandRecord | undefined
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
        const { name, template = '', subagent } = draft
        const given = (field: 'description' | 'agent' | 'model' | 'scope') => draft[field] || undefined
        console.info('[CommandsStore] Creating command:', name)
        return attempt('created', '[CommandsStore] Failed to create command:', () => catalogue.write(directory, {
          method: 'POST',
          path: commandPath(name),
          body: {
            template, description: given('description'), agent: given('agent'), model: given('model'), subagent, scope: given('scope'),
          },
          failure: 'Failed to create command',
          notice: 'Creating command configuration…',
          apply: (commands) => changeCommand(commands, name, draft),
        }))
      },

      updateCommand(name, { description, agent, model, template, subagent }, directory) {
        const body = { description, agent, model, template, subagent }
        console.info('[CommandsStore] Updating command:', name)
        return attempt('updated', '[CommandsStore] Failed to update command:', () => catalogue.write(directory, {
          method: 'PATCH',
          path: commandPath(name),
          body,
          failure: 'Failed to update command',
          notice: 'Updating command configuration…',
          apply: (commands) => changeCommand(commands, name, body),
        }))
      },

      deleteCommand(name, directory) {
        return attempt('deleted', 'Failed to delete command:', async () => {
          const result = await catalogue.write(directory, {
            method: 'DELETE',
            path: commandPath(name),
            failure: 'Failed to delete command',
            notice: 'Deleting command configuration…',
            apply: (commands) => withoutEntry(commands, name),
          })
          if (get().selectedCommandName === name) set({ selectedCommandName: null })
          return result
        })
      },
    }),
    persistSelection('commands-store', 'selectedCommandName'),
  ),
)

async function attempt(done: string, failure: string, write: () => Promise<CatalogueWriteResult>): Promise<boolean> {
  try {
    const { ok } = await write()
    console.info(`[CommandsStore] Command ${done} successfully`)
    return ok
  } catch (error) {
    console.error(failure, error)
    return false
  }
}

/** Lays the given fields over the command; null takes a value away. */
function changeCommand(commands: readonly CommandRecord[], name: string, fields: CommandPatch): CommandRecord[] {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined).map(([field, value]) => [field, value ?? undefined])
  const known = commands.find((command) => command.name === name)
  return withEntry(commands, definedOnly({ ...known, ...Object.fromEntries(given), name }))
}

function commandPath(name: string): string {
  return `/api/config/commands/${encodeURIComponent(name)}`
}

// ---- the lists

const catalogue: Catalogue<CommandRecord, 'commandsByDirectory'> = createCatalogue<CommandRecord, 'commandsByDirectory', 'commands'>({
  store: useCommandsStore,
  byDirectory: 'commandsByDirectory',
  current: 'commands',
  async read(directory, signal) {
    const listed = await discover(signal, (limited) => opencodeClient.listCommands(directory, limited))
    return { entries: await Promise.all(listed.map((command) => readCommand(command, directory, signal))) }
  },
  loadFailure: 'Failed to load commands:',
  attempts: 3,
  pauseStep: 200,
  resetPlace: 'commands',
  changes: { scope: 'commands', source: 'useCommandsStore' },
  refreshTexts: {
    text: 'Refreshing commands…',
    failureText: 'OpenCode refresh failed. Please retry refreshing configuration manually.',
    log: '[CommandsStore] Failed to refresh configuration after OpenCode restart:',
  },
})

export const {
  select: selectCommandsForDirectory, invalidate: invalidateCommandsCache, refreshWhenRestarted: refreshCommandsAfterRestart,
  refresh: refreshCommands,
} = catalogue

const longestRequest = 30_000

/** There may be a hundred commands: they are asked for in turn, so that the window's other requests get through. */
function discover<Answer>(signal: AbortSignal, request: (limited: AbortSignal) => Promise<Answer>): Promise<Answer> {
  return queueConfigRequest(() => request(AbortSignal.any([signal, AbortSignal.timeout(longestRequest)])))
}

/** What OpenCode lists, completed by what stands in the command's file, if it has one. */
async function readCommand(listed: CommandInfo, directory: string | null, signal: AbortSignal): Promise<CommandRecord> {
  const { model, subtask: subagent, ...fields } = listed
  const modelText = model && formatModelReference({ ...model, modelID: model.id })
  const command = definedOnly<CommandRecord>({ ...fields, model: modelText ?? undefined, subagent })
  const { name } = command
  try {
    const path = `${commandPath(name)}/config`
    const failure = 'The command has no file'
    const answer = await discover(signal, (limited) => requestConfig(path, { directory, signal: limited, failure }))
    const { config, scope, path: file, legacy } = answer as CommandConfigAnswer
    if (!scope || !file) return command
    return { ...command, ...definedOnly(config), name, scope, path: file, legacy }
  } catch (error) {
    if (!(error instanceof ConfigRequestError) && !signal.aborted) {
      console.warn(`[CommandsStore] Failed to fetch config for command ${name}:`, error)
    }
    return command
  }
}

/** They come with OpenCode; the user can replace them. */
export function isBuiltInCommand({ name }: Pick<CommandRecord, 'name'>): boolean {
  return name === 'init' || name === 'review'
}
