import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { type Catalogue, type CatalogueLists, createCatalogue } from './catalogue-store'
import type { ConfigScope } from '../../contract/config'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { followEvent } from '../../sync/events/event-followers'
import { directoryOrDefault } from '../default-directory'
import { requestConfigList } from '../config-requests'
import { type ConfigWriteResult, writeConfiguration } from '../config-writes'
import { buildMcpServerConfig, type McpServerConfig, type McpServerDraft } from './mcp-servers'
import { persistSelection } from '../choices/persisted-selection'

/** A folder that is left out: the one of the active project. Null: the user's own configuration. */
type Directory = string | null
type Draft = Partial<McpServerDraft>

/** The servers as configuration files name them. How they do is in `mcp-status-store.ts`. */
export type McpConfigState = {
  serversByDirectory: CatalogueLists<McpServerConfig>
  /** The servers of the active project. */
  mcpServers: readonly McpServerConfig[]
  isLoading: boolean
  selectedMcpName: string | null
  mcpDraft: Draft | null
  setSelectedMcp(name: string | null): void
  setMcpDraft(draft: Draft | null): void

  /** Never fails. Answers whether the list is current. */
  loadMcpConfigs(options?: { directory?: Directory; force?: boolean }): Promise<boolean>
  getMcpServersForDirectory(directory?: Directory): readonly McpServerConfig[]

  /** The two calls below fail with a text for the user. */
  createMcp(draft: Draft & { name: string }, directory?: Directory): Promise<ConfigWriteResult>
  updateMcp(name: string, draft: Draft, directory?: Directory): Promise<ConfigWriteResult>
  /** `scope`: whose server goes, also when there is another one of that name. Never fails. */
  deleteMcp(name: string, directory: Directory | undefined, scope: ConfigScope): Promise<ConfigWriteResult | { ok: false; message: string }>
}

export const useMcpConfigStore = create<McpConfigState>()(
  persist<McpConfigState, [], [], Pick<McpConfigState, 'selectedMcpName'>>(
    (set, get) => ({
      serversByDirectory: {},
      mcpServers: [],
      isLoading: false,
      selectedMcpName: null,
      mcpDraft: null,
      setSelectedMcp: (selectedMcpName) => set({ selectedMcpName }),
      setMcpDraft: (mcpDraft) => set({ mcpDraft }),

      loadMcpConfigs: ({ directory, force } = {}) => catalogue.load(directory, { force }),
      getMcpServersForDirectory: (directory) => catalogue.select(get(), directory),

      async createMcp(draft, directory) {
        try {
          return await write('POST', draft.name, directory, { body: buildMcpServerConfig(draft) })
        } catch (error) {
          console.error('[McpConfigStore] Failed to create MCP:', error)
          throw error
        }
      },

      async updateMcp(name, draft, given) {
        // The user may go to another project while the check runs.
        const directory = directoryOrDefault(given)
        try {
          await catalogue.assertUnchanged(name, directory)
          // The server takes the whole entry: what the form does not show has to go along.
          const { name: _name, ...known } = catalogue.find(name, directory) ?? {}
          return await write('PATCH', name, directory, { body: { ...known, ...buildMcpServerConfig(draft) } })
        } catch (error) {
          console.error('[McpConfigStore] Failed to update MCP:', error)
          throw error
        }
      },

      async deleteMcp(name, directory, scope) {
        try {
          return await write('DELETE', name, directory, { query: { scope } })
        } catch (error) {
          console.error('[McpConfigStore] Failed to delete MCP:', error)
          return { ok: false, message: explainFailure(error) }
        }
      },
    }),
    persistSelection('mcp-config-store', 'selectedMcpName'),
  ),
)

const writes = {
  POST: { notice: 'Creating MCP server configuration…' },
  PATCH: { notice: 'Updating MCP server configuration…' },
  DELETE: { notice: 'Deleting MCP server configuration…' },
}

type Sent = { body?: object; query?: { scope: ConfigScope } }

function write(method: keyof typeof writes, name: string, given: Directory | undefined, sent: Sent): Promise<ConfigWriteResult> {
  const directory = directoryOrDefault(given)
  return writeConfiguration(`/api/config/mcp/${encodeURIComponent(name)}`, {
    method,
    directory,
    ...sent,
    ...writes[method],
    reload() {
      const { selectedMcpName, setSelectedMcp } = useMcpConfigStore.getState()
      if (method === 'DELETE' && selectedMcpName === name) setSelectedMcp(null)
      return catalogue.load(directory, { force: true })
    },
  })
}

const catalogue: Catalogue<McpServerConfig, 'serversByDirectory'> = createCatalogue<McpServerConfig, 'serversByDirectory', 'mcpServers'>({
  store: useMcpConfigStore,
  byDirectory: 'serversByDirectory',
  current: 'mcpServers',
  async read(directory, signal) {
    return { entries: await requestConfigList('/api/config/mcp', { directory, signal }) }
  },
  loadFailure: '[McpConfigStore] Failed to load MCP configs:',
})

export const { whyFailed: whyMcpConfigsFailed } = catalogue

// What is typed for one server may hold its tokens.
registerRuntimeReset('caches', () => useMcpConfigStore.setState({ mcpDraft: null }))

/** Reads the lists again that somebody has looked at. */
export async function refreshMcpConfigs(directories?: readonly Directory[]): Promise<void> {
  if (Object.keys(useMcpConfigStore.getState().serversByDirectory).length > 0) await catalogue.refresh(directories)
}

// Another window may have added or removed the server: OpenCode doesn't always tell of the file itself.
followEvent('mcp.status.changed', (_change, directory) => void refreshMcpConfigs([directory]))
