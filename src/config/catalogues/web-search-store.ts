import { create } from 'zustand'
import { oneAtATime } from '../../lib/in-turn'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import type { ConfigRecord } from '../../runtime/opencode/conversion/convert-records'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'
import { reportSettingsSaveState } from '../../runtime/settings/settings-record'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { requestConfig } from '../config-requests'
import { currentDirectory } from '../default-directory'
import {
  connectWebSearchCredential,
  listWebSearchAccess,
  listWebSearchProviders,
  type NamedProvider,
  removeWebSearchCredentials,
  type WebSearchCredentialAccess,
  type WebSearchKeyInput,
} from './web-search-credentials'

/** "default": OpenCode decides. */
export type WebSearchSelection = { kind: 'default' } | { kind: 'off' } | { kind: 'random' } | { kind: 'provider'; id: string }

export type WebSearchSnapshot = {
  /** See `webSearchScopeKey`. */
  scope: string
  providers: NamedProvider[]
  selection: WebSearchSelection
  /** By provider. Null: it can't be told. */
  access: Record<string, WebSearchCredentialAccess> | null
  /** Services that search once they have a key. */
  connectable: NamedProvider[]
  /** The project whose configuration makes the choice: it can't be changed here. */
  projectOverride: string | null
}

export type WebSearchState = {
  state: { kind: 'idle' } | { kind: 'loading' | 'failed'; scope: string } | { kind: 'ready'; snapshot: WebSearchSnapshot }
  load(): Promise<void>
  // None of these fails: the answer tells whether it worked.
  setSelection(selection: WebSearchSelection): Promise<boolean>
  saveKey(providerId: string, input: WebSearchKeyInput): Promise<boolean>
  removeKey(providerId: string): Promise<boolean>
}

/** Server and folder that the choices are about. */
export function webSearchScopeKey(): string {
  return JSON.stringify([getRuntimeKey(), currentDirectory()])
}

let newestLoad = 0
/** The user's choices so far. */
let choices = 0
let savesUnderWay = 0
/** What the server has, while saves are under way: one that fails goes back to this, not to another that failed. */
let saved: WebSearchSelection = { kind: 'default' }

export const useWebSearchStore = create<WebSearchState>()((set, get) => {
  /** What is shown of the folder in question. */
  const shown = (scope = webSearchScopeKey()): WebSearchSnapshot | null => {
    const { state } = get()
    return state.kind === 'ready' && state.snapshot.scope === scope ? state.snapshot : null
  }
  const show = (snapshot: WebSearchSnapshot) => set({ state: { kind: 'ready', snapshot } })

  return {
    state: { kind: 'idle' },

    async load() {
      const scope = webSearchScopeKey()
      const directory = currentDirectory()
      newestLoad += 1
      const load = newestLoad
      const choicesBefore = choices
      const isCurrent = () => load === newestLoad && scope === webSearchScopeKey()
      if (!shown(scope)) set({ state: { kind: 'loading', scope } })
      try {
        const [providers, config, projectOverride] = await Promise.all([
          listWebSearchProviders(directory),
          opencodeClient.getConfig(directory),
          readWebSearchProjectOverride(directory),
        ])
        const keys = await listWebSearchAccess(
          directory,
          providers.map(({ id }) => id),
        ).catch(() => null)
        if (!isCurrent()) return
        // What the user has chosen meanwhile counts more than what was read before.
        const isChosen = choices !== choicesBefore || savesUnderWay > 0
        const selection = (isChosen && shown(scope)?.selection) || readWebSearchSelection(config)
        show({ scope, providers, selection, access: keys?.access ?? null, connectable: keys?.connectable ?? [], projectOverride })
      } catch (error) {
        if (!isCurrent()) return
        console.warn('[web-search] failed to read providers', error)
        if (!shown(scope)) set({ state: { kind: 'failed', scope } })
      }
    },

    async setSelection(selection) {
      const runtime = captureRuntime()
      const before = shown()
      if (!before || before.projectOverride !== null) return false
      choices += 1
      const choice = choices
      if (savesUnderWay === 0) saved = before.selection
      show({ ...before, selection })
      reportSettingsSaveState('saving')
      savesUnderWay += 1
      try {
        await saveSelection(selection, runtime)
        saved = selection
        reportSettingsSaveState('saved')
        opencodeClient.clearConfigCache()
        return true
      } catch (error) {
        console.error('[web-search] failed to save the choice', error)
        // At another server there is nothing left to complain about.
        reportSettingsSaveState(runtime.isCurrent() ? 'error' : 'saved')
        const present = shown(before.scope)
        if (choice === choices && present) show({ ...present, selection: saved })
        return false
      } finally {
        savesUnderWay -= 1
      }
    },

    async saveKey(providerId, input) {
      const connect = shown()?.access?.[providerId]?.connect
      if (!connect) return false
      try {
        await connectWebSearchCredential(currentDirectory(), providerId, connect, input)
      } catch (error) {
        console.error('[web-search] failed to save the key', error)
        return false
      }
      void get().load()
      return true
    },

    async removeKey(providerId) {
      const key = shown()?.access?.[providerId]?.key
      if (key?.kind !== 'stored') return false
      try {
        await removeWebSearchCredentials(key.ids)
        return true
      } catch (error) {
        console.error('[web-search] failed to remove the key', error)
        return false
      } finally {
        void get().load()
      }
    },
  }
})

/** Saves go one after another, so that the last choice is the one that stays. */
const inTurn = oneAtATime()

function saveSelection(selection: WebSearchSelection, { assertCurrent }: RuntimeGuard): Promise<unknown> {
  const body = { selection: toWebSearchSelectionValue(selection) }
  return inTurn(() => {
    assertCurrent()
    return requestConfig('/api/config/websearch', { method: 'PUT', body })
  })
}

/** As the server takes it. */
function toWebSearchSelectionValue(selection: WebSearchSelection): null | false | string {
  if (selection.kind === 'provider') return selection.id
  return { default: null, off: false as const, random: 'random' }[selection.kind]
}

/** As OpenCode's configuration has it. */
function readWebSearchSelection({ websearch }: Pick<ConfigRecord, 'websearch'>): WebSearchSelection {
  if (websearch === false) return { kind: 'off' }
  if (!websearch) return { kind: 'default' }
  return websearch.provider === 'random' ? { kind: 'random' } : { kind: 'provider', id: websearch.provider }
}

async function readWebSearchProjectOverride(directory: string | null): Promise<string | null> {
  try {
    const request = { query: { directory: directory ?? undefined } }
    return ((await requestConfig('/api/config/websearch', request)) as { projectPath: string | null }).projectPath || null
  } catch (error) {
    console.warn('[web-search] failed to read where the choice is set', error)
    return null
  }
}

/** Reads everything again, once somebody has looked at it. */
export async function refreshWebSearchIfLoaded(): Promise<void> {
  const { state, load } = useWebSearchStore.getState()
  if (state.kind !== 'idle') await load()
}

registerRuntimeReset('caches', () => useWebSearchStore.setState({ state: { kind: 'idle' } }))
