/*
 * Keeps the agents of each folder and carries the changes of the settings pages to the server. The
 * catalogue reads a list from OpenCode and adds the origin of each agent from the config routes;
 * each write goes through it with a request and a function that gives the changed list. The
 * actions use the catalogue and the record of system prompts, both created after the store, so
 * they may be called once the module has run. Reading an agent's entity notes its prompt, and an
 * update is saved against that note. A switch of the runtime clears the notes.
 */
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { AgentConfigAnswer, AgentOriginAnswer, AgentPermissionsAnswer, ConfigScope, DisabledAgentsAnswer } from '../../contract/config'
import { ServerCallError } from '../../runtime/call-server'
import { opencodeClient } from '../../runtime/opencode/client'
import type { AgentRecord } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { type AgentDraft, type AgentPatch, isHiddenAgent, mergeAgentDraft, withOrigin } from './agent-definitions'
import { type Catalogue, type CatalogueLists, type CatalogueWriteResult, createCatalogue, withEntry, withoutEntry } from './catalogue-store'
import { publishConfigChange } from '../config-changes'
import { directoryOrDefault } from '../default-directory'
import { requestConfig } from '../config-requests'
import { catalogueKey } from '../directory-loads'
import { ChangedElsewhere, EditedTexts } from './edited-texts'
import { persistSelection } from '../choices/persisted-selection'

// The agents as the settings pages see them: with the files that define them. Those that the composer offers are in the
// configuration store (load-agents.ts).

export type DisabledAgent = DisabledAgentsAnswer['agents'][number]

/** A folder that is left out: the one of the active project. Null: the user's own configuration. */
type Directory = string | null

export type AgentsState = {
  /** See `selectAgentsForDirectory`. */
  agentsByDirectory: CatalogueLists<AgentRecord>
  /** The agents of the active project. */
  agents: readonly AgentRecord[]
  /** OpenCode does not list these. */
  disabledAgentsByDirectory: CatalogueLists<DisabledAgent>
  isLoading: boolean
  selectedAgentName: string | null
  /**
   * Kept in memory alone, since its request may hold keys.
   */
  agentDraft: Partial<AgentDraft> | null
  setSelectedAgent(name: string | null): void
  setAgentDraft(draft: Partial<AgentDraft> | null): void

  /** Answers whether the list is current. */
  loadAgents(directory?: Directory): Promise<boolean>
  /**
   * Answers whether the list could be read; after a failure the earlier one stays.
   */
  loadDisabledAgents(directory?: Directory): Promise<boolean>
  getVisibleAgents(directory?: Directory): AgentRecord[]
  /** Null: it can't be read. */
  fetchAgentEntity(name: string, directory?: Directory): Promise<AgentConfigAnswer | null>
  fetchAgentPermissions(name: string, directory?: Directory): Promise<AgentPermissionsAnswer | null>

  // The calls below fail with a text for the user.
  createAgent(draft: AgentDraft, directory?: Directory): Promise<CatalogueWriteResult>
  renameAgent(name: string, newName: string, directory?: Directory): Promise<CatalogueWriteResult>
  updateAgent(name: string, patch: AgentPatch, directory?: Directory): Promise<CatalogueWriteResult>
  /**
   * An undefined scope is dropped from the JSON body, so the server is told none.
   */
  deleteAgent(name: string, scope: ConfigScope | undefined, directory?: Directory): Promise<CatalogueWriteResult>
}

/**
 * Of the whole state just the selected name is stored between visits; the lists are read anew.
 */
export const useAgentsStore = create<AgentsState>()(
  persist<AgentsState, [], [], Pick<AgentsState, 'selectedAgentName'>>(
    (set, get) => ({
      agentsByDirectory: {},
      agents: [],
      disabledAgentsByDirectory: {},
      isLoading: false,
      selectedAgentName: null,
      agentDraft: null,
      setSelectedAgent: (selectedAgentName) => set({ selectedAgentName }),
      setAgentDraft: (agentDraft) => set({ agentDraft }),

      loadAgents: (directory) => catalogue.load(directory),
      // Builds a new array at each call, so a store selector that returned it would look changed
      // after every update.
      getVisibleAgents: (directory) => selectAgentsForDirectory(get(), directory).filter((agent) => !isHiddenAgent(agent)),

      async loadDisabledAgents(given) {
        const directory = directoryOrDefault(given)
        try {
          const failure = 'Failed to read disabled agents'
          const { agents } = (await requestConfig('/api/config/disabled-agents', { directory })) as DisabledAgentsAnswer
          // An answer of another shape counts as a failure too: it is caught below and doesn't
          // overwrite the list.
          if (!Array.isArray(agents)) throw new Error(failure)
          set((state) => ({ disabledAgentsByDirectory: { ...state.disabledAgentsByDirectory, [catalogueKey(directory)]: agents } }))
          return true
        } catch (error) {
          console.warn('[AgentsStore] Failed to read disabled agents:', error)
          return false
        }
      },

      async fetchAgentEntity(name, given) {
        // The folder is resolved before it becomes part of the key. JSON writes an omitted folder
        // as null, which would be the key of the user's own configuration, and updateAgent, which
        // resolves it as well, would look under another one.
        const directory = directoryOrDefault(given)
        const entity = await readAgentEntity(name, directory)
        // A missing prompt is noted as empty text. The reader in updateAgent does the same, so
        // that an absent prompt doesn't pass for a change.
        if (entity) systemPrompts.note(JSON.stringify([directory, name]), entity.config.system ?? '')
        return entity
      },

      async fetchAgentPermissions(name, directory) {
        const answer = (await readAgentConfigSection(name, 'permissions', directory)) as AgentPermissionsAnswer | null
        // Null, for what can't be read, stays apart from empty lists, which mean that there are no
        // rules.
        return answer && { global: answer.global ?? [], agent: answer.agent ?? [], effective: answer.effective ?? [] }
      },

      async createAgent(draft, directory) {
        const { name, mode = 'subagent', steps, hidden, request, permissions, copyOf } = draft
        // Form fields left blank are empty strings; as undefined they drop out of the JSON body
        // instead of being set to nothing.
        const given = (field: 'description' | 'model' | 'system' | 'color' | 'scope') => draft[field] || undefined
        // An empty list of permissions is left out here, as a new agent has none to clear. In
        // updateAgent it is sent, because there it removes the ones that exist.
        const body = {
          mode,
          description: given('description'),
          model: given('model'),
          system: given('system'),
          color: given('color'),
          scope: given('scope'),
          steps: steps ?? undefined,
          hidden,
          request: request ?? undefined,
          permissions: permissions?.length ? permissions : undefined,
          copyOf,
        }
        // The request may hold keys.
        console.info('[AgentsStore] Creating agent:', name)
        console.info('[AgentsStore] Agent config to save:', { ...body, request: undefined })
        try {
          return await catalogue.write(directory, {
            method: 'POST',
            path: agentPath(name),
            body,
            // The list shows what the draft says. What the server takes over from the original of
            // a copy isn't in it, since the merge doesn't read copyOf.
            apply: (agents) => changeAgent(agents, name, draft),
          })
        } catch (error) {
          console.error('Failed to create agent:', error)
          throw error
        }
      },

      async renameAgent(name, newName, directory) {
        const result = await catalogue.write(directory, {
          method: 'PATCH',
          path: agentPath(name),
          body: { renameTo: newName },
          // Just the name changes here; path and group keep their old values until the list is
          // read again.
          apply: (agents) => agents.map((agent) => (agent.name === name ? { ...agent, name: newName } : agent)),
        })
        // After the write, so that a refused rename leaves the selection on the name that still
        // exists.
        if (get().selectedAgentName === name) set({ selectedAgentName: newName })
        // Commands that name the agent name it anew.
        publishConfigChange('commands', { source: 'useAgentsStore' })
        return result
      },

      async updateAgent(name, patch, given) {
        const directory = directoryOrDefault(given)
        const { mode, description, model, system, hidden, request, permissions } = patch
        // A field that is undefined vanishes in JSON and stays as it is on the server, null
        // removes it, and a value sets it. For steps, color and disabled the presence of the key
        // decides: steps of 0, an empty color and disabled false are all sent as null. A patch of
        // just an empty color thus sends one field.
        const body = {
          mode,
          description,
          model,
          system,
          hidden,
          request,
          // Null takes a value away.
          ...('steps' in patch && { steps: patch.steps || null }),
          ...('color' in patch && { color: patch.color || null }),
          ...('disabled' in patch && { disabled: patch.disabled ? true : null }),
          ...(permissions !== undefined && { permissions: permissions ?? [] }),
        }
        // Null when the agent can't be read, empty text when it has no prompt; the two must not be
        // mixed up.
        const readSystem = () => readAgentEntity(name, directory).then((entity) => entity && (entity.config.system ?? ''))
        try {
          // The key has to be built as in fetchAgentEntity, or the noted text isn't found. The
          // write is passed as a function, so it is up to the record when it runs.
          const result = await systemPrompts.save(JSON.stringify([directory, name]), system, readSystem, () =>
            catalogue.write(directory, {
              method: 'PATCH',
              path: agentPath(name),
              body,
              apply: (agents) => changeAgent(agents, name, patch),
            }),
          )
          // OpenCode doesn't list disabled agents, so the catalogue can't show this change. The
          // answer is ignored: a failed reading here doesn't turn a saved update into a failure.
          if ('disabled' in patch) await get().loadDisabledAgents(directory)
          return result
        } catch (error) {
          console.error('Failed to update agent:', error)
          // So that the page can show the other text.
          if (error instanceof ChangedElsewhere) await catalogue.load(directory, { force: true })
          throw error
        }
      },

      async deleteAgent(name, scope, directory) {
        try {
          const result = await catalogue.write(directory, {
            method: 'DELETE',
            path: agentPath(name),
            body: { scope },
            // Takes the agent out by name, whatever the scope. If another definition of that name
            // remains, it shows again with the next reading.
            apply: (agents) => withoutEntry(agents, name),
          })
          // A selection of an agent that is gone would point at nothing; after a refused deletion
          // this line isn't reached.
          if (get().selectedAgentName === name) set({ selectedAgentName: null })
          return result
        } catch (error) {
          console.error('Failed to delete agent:', error)
          throw error
        }
      },
    }),
    persistSelection('agents-store', 'selectedAgentName'),
  ),
)

/**
 * Encoded, so that a name with a slash stays one segment of the path: texts/writer becomes
 * texts%2Fwriter.
 */
function agentPath(name: string): string {
  return `/api/config/agents/${encodeURIComponent(name)}`
}

/**
 * Gives null for an agent that can't be read, except for status 409, which is thrown on to the
 * caller. Other refusals of the server pass without a word in the log; errors of another kind are
 * logged.
 */
async function readAgentConfigSection(name: string, section: 'config' | 'permissions', directory?: Directory): Promise<unknown> {
  try {
    return await requestConfig(`${agentPath(name)}/${section}`, { directory: directoryOrDefault(directory) })
  } catch (error) {
    // A file that has to be mended first: nobody else could tell which.
    if (error instanceof ServerCallError && error.status === 409) throw error
    if (!(error instanceof ServerCallError)) console.warn(`[AgentsStore] Failed to read agent ${section} for ${name}:`, error)
    return null
  }
}

async function readAgentEntity(name: string, directory: Directory): Promise<AgentConfigAnswer | null> {
  const answer = (await readAgentConfigSection(name, 'config', directory)) as AgentConfigAnswer | null
  // Fills in an empty config, so that callers can read its fields without a check of their own.
  return answer && { ...answer, config: answer.config ?? {} }
}

/**
 * One record for all folders, which is why its keys hold both folder and name.
 */
const systemPrompts = new EditedTexts()

// ---- the lists

const catalogue: Catalogue<AgentRecord, 'agentsByDirectory'> = createCatalogue<AgentRecord, 'agentsByDirectory', 'agents'>({
  store: useAgentsStore,
  byDirectory: 'agentsByDirectory',
  current: 'agents',
  // Asks for the origins side by side, one request for each agent. readAgent catches its own
  // errors, so a single failure doesn't reject the whole list.
  async read(directory, signal) {
    const listed = await opencodeClient.listAgents(directory)
    return { entries: await Promise.all(listed.map((agent) => readAgent(agent, directory, signal))) }
  },
  // Without this a reading after a change could get the list that the client still holds.
  forget: (directory) => opencodeClient.invalidateAgentList(directory),
  loadFailure: 'Failed to load agents:',
  attempts: 3,
  distrustsEmpty: true,
  changes: { scope: 'agents', source: 'useAgentsStore' },
})

export const { select: selectAgentsForDirectory, refresh: refreshAgents } = catalogue

/**
 * When the origin can't be read, the agent comes back as OpenCode gave it. Its native field is
 * then not filled in here, so a hidden agent may be missing from the settings until a later
 * reading succeeds. An aborted reading isn't logged, as nothing went wrong.
 */
async function readAgent(agent: AgentRecord, directory: string | null, signal: AbortSignal): Promise<AgentRecord> {
  try {
    return withOrigin(agent, (await requestConfig(agentPath(agent.name), { directory, signal })) as AgentOriginAnswer)
  } catch (error) {
    if (!(error instanceof ServerCallError) && !signal.aborted) {
      console.warn(`[AgentsStore] Failed to fetch config for agent ${agent.name}:`, error)
    }
    return agent
  }
}

/**
 * Both creating and updating end here. A known agent keeps what the change leaves out: a new color
 * doesn't touch its model. An unknown name starts from the defaults of the merge, such as the mode
 * subagent.
 */
function changeAgent(agents: readonly AgentRecord[], name: string, change: AgentPatch & Pick<AgentDraft, 'scope'>): AgentRecord[] {
  return withEntry(
    agents,
    mergeAgentDraft(
      name,
      change,
      agents.find((agent) => agent.name === name),
    ),
  )
}

/**
 * Shared, so that the selector below gives the same reference each time; a new empty array would
 * look like a change to the components that use it.
 */
const noDisabledAgents: readonly DisabledAgent[] = []

export function selectDisabledAgentsForDirectory(
  { disabledAgentsByDirectory }: Pick<AgentsState, 'disabledAgentsByDirectory'>,
  directory?: Directory,
): readonly DisabledAgent[] {
  // Uses the same key as loadDisabledAgents, with an omitted folder resolved to the default one;
  // otherwise a loaded list would not be found.
  return disabledAgentsByDirectory[catalogueKey(directoryOrDefault(directory))] ?? noDisabledAgents
}

registerRuntimeReset('caches', () => {
  // The notes tell what the former server held, and a prompt saved on the next one must not be
  // compared with them.
  systemPrompts.forget()
  const { agentDraft } = useAgentsStore.getState()
  // The two undefined fields come after the spread, so they override those of the draft. No draft
  // stays null, and the selected name isn't touched here.
  useAgentsStore.setState({
    disabledAgentsByDirectory: {},
    // What was written for it stays. The request may hold keys, and the original is not there.
    agentDraft: agentDraft && { ...agentDraft, request: undefined, copyOf: undefined },
  })
})
