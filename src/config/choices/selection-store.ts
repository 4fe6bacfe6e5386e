/*
 * Keeps the choices of sessions in maps that are replaced on a write and not changed in place, so
 * subscribers can tell by identity what changed. Two sources meet here: the user's picks, and the
 * agent that the session itself reports, which is taken over unless a pick is waiting for that
 * first report. The state is saved through the window storage, read back through
 * readStoredSelections, and dropped for a session when that session is forgotten.
 */
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { getRuntimeKey } from '../../runtime/endpoint'
import { createWindowStorage } from '../../shell/window-storage'
import { registerSessionForgetting } from '../../sync/forget-session'
import type { SelectedModel } from '../directory-config'
import { joinPairs } from '../join-pairs'
import { modelMetadataKey } from '../models/model-metadata'
import { pickStoredSelections, readStoredSelections, type SentChoice, type StoredSelections } from './stored-selections'

// Which agent, model and thinking variant each session used, so that it comes back to them. A written entry moves to the
// end of its map: the oldest ones are not kept over a reload.

/** null: explicitly the model's default. */
export type ChosenVariant = string | null

/**
 * null is an entry of its own; a missing entry means that nothing was chosen.
 */
type VariantsByModel = ReadonlyMap<string, ChosenVariant>

/**
 * A map added here also needs a line in clearSessionSelections, or a forgotten session lives on in
 * it.
 */
export type SelectionMaps = {
  /** By session id. */
  sessionModelSelections: ReadonlyMap<string, SelectedModel>
  sessionAgentSelections: ReadonlyMap<string, string>
  /** The agent and model that the composer last took over from the session's messages. The model: "provider/model#variant". */
  sessionFollowedAgents: ReadonlyMap<string, string>
  sessionFollowedModels: ReadonlyMap<string, string>
  /** Those that the session has not reported yet, the oldest first. */
  sessionSentChoices: ReadonlyMap<string, readonly SentChoice[]>
  /** By session id, then agent. */
  sessionAgentModelSelections: ReadonlyMap<string, ReadonlyMap<string, SelectedModel>>
  /** By server and session, then agent, then "provider/model". */
  agentModelVariantSelections: ReadonlyMap<string, ReadonlyMap<string, VariantsByModel>>
}

export type SelectionState = SelectionMaps & {
  /** The last model saved for any session. */
  lastUsedProvider: { providerID: string; modelID: string } | null

  /** Also remembers it as the last model used anywhere. */
  saveSessionModelSelection(sessionId: string, providerId: string, modelId: string): void
  getSessionModelSelection(sessionId: string): SelectedModel | null
  saveSessionAgentSelection(sessionId: string, agentName: string): void
  /** The same for a pick of the user's, which also stays where the session has yet to say what it runs with now. */
  pickSessionAgent(sessionId: string, agentName: string, isOwnKnown?: boolean): void
  getSessionAgentSelection(sessionId: string): string | null
  /** False when the session follows this agent already. */
  followSessionAgent(sessionId: string, agentName: string): boolean
  /** The session followed another model before. */
  isSessionModelSwitched(sessionId: string, model: string): boolean
  markSessionAgentFollowed(sessionId: string, agentName: string): void
  markSessionModelFollowed(sessionId: string, model: string): void
  /** Use the functions of `sent-choices.ts`. */
  saveSentChoices(sessionId: string, sent: readonly SentChoice[]): void

  saveAgentModelForSession(sessionId: string, agentName: string, providerId: string, modelId: string): void
  getAgentModelForSession(sessionId: string, agentName: string): SelectedModel | null
  /** Without a variant nothing is remembered any more. */
  saveAgentModelVariantForSession(
    sessionId: string,
    agentName: string,
    providerId: string,
    modelId: string,
    variant: ChosenVariant | undefined,
  ): void
  getAgentModelVariantForSession(sessionId: string, agentName: string, providerId: string, modelId: string): ChosenVariant | undefined

  clearSessionSelections(sessionId: string): void
}

const storage = createWindowStorage<StoredSelections>({
  sessionModelSelections: joinPairs,
  sessionAgentSelections: joinPairs,
  sessionFollowedAgents: joinPairs,
  sessionFollowedModels: joinPairs,
  sessionSentChoices: joinPairs,
  sessionAgentModelSelections: joinPairs,
  agentModelVariantSelections: joinPairs,
})

/** In place of the agent that a session follows: the user has picked one before the session's own was known. */
const notYetSaid = ''

export const useSelectionStore = create<SelectionState>()(
  persist<SelectionState, [], [], StoredSelections>(
    (set, get) => ({
      sessionModelSelections: new Map(),
      sessionAgentSelections: new Map(),
      sessionFollowedAgents: new Map(),
      sessionFollowedModels: new Map(),
      sessionSentChoices: new Map(),
      sessionAgentModelSelections: new Map(),
      agentModelVariantSelections: new Map(),
      lastUsedProvider: null,

      // Both fields change in one update, so no subscriber sees the new model beside the old last
      // one.
      saveSessionModelSelection: (sessionId, providerId, modelId) =>
        set(({ sessionModelSelections }) => ({
          sessionModelSelections: withNewest(sessionModelSelections, sessionId, { providerId, modelId }),
          lastUsedProvider: { providerID: providerId, modelID: modelId },
        })),
      getSessionModelSelection: (sessionId) => get().sessionModelSelections.get(sessionId) ?? null,

      saveSessionAgentSelection: (sessionId, agentName) => {
        const { sessionAgentSelections } = get()
        // An unchanged agent causes no update, and its entry keeps its place in the map.
        if (sessionAgentSelections.get(sessionId) === agentName) return
        set({ sessionAgentSelections: withNewest(sessionAgentSelections, sessionId, agentName) })
      },
      pickSessionAgent: (sessionId, agentName, isOwnKnown = true) => {
        const { sessionFollowedAgents, saveSessionAgentSelection, markSessionAgentFollowed } = get()
        saveSessionAgentSelection(sessionId, agentName)
        // The mark makes the next followSessionAgent spare this pick. If the followed agent is
        // known it stays on record instead: a repeated report of it then changes nothing, while a
        // report of another agent replaces the pick.
        if (!isOwnKnown || !sessionFollowedAgents.has(sessionId)) markSessionAgentFollowed(sessionId, notYetSaid)
      },
      getSessionAgentSelection: (sessionId) => get().sessionAgentSelections.get(sessionId) ?? null,
      // Example: plan is picked before anything is known, then the session reports build. build
      // becomes the followed agent, plan stays selected and the result is true. A second report of
      // build gives false; a later report of ask selects ask.
      followSessionAgent: (sessionId, agentName) => {
        const { sessionFollowedAgents, sessionAgentSelections, markSessionAgentFollowed } = get()
        const followed = sessionFollowedAgents.get(sessionId)
        if (followed === agentName) return false
        markSessionAgentFollowed(sessionId, agentName)
        // A session without any record gives undefined here, not the mark, so its first reported
        // agent is selected. The selections read above are still current, because marking changes
        // only the followed agents.
        if (followed !== notYetSaid) set({ sessionAgentSelections: withNewest(sessionAgentSelections, sessionId, agentName) })
        return true
      },
      // A first model is no switch. The whole string is compared, so going from acme/large#low to
      // acme/large#high counts as one. Ask before markSessionModelFollowed: once the new model is
      // marked, the answer is false.
      isSessionModelSwitched: (sessionId, model) => {
        const followed = get().sessionFollowedModels.get(sessionId)
        return followed !== undefined && followed !== model
      },
      markSessionAgentFollowed: (sessionId, agentName) =>
        set(({ sessionFollowedAgents }) => ({ sessionFollowedAgents: withNewest(sessionFollowedAgents, sessionId, agentName) })),
      markSessionModelFollowed: (sessionId, model) => {
        const { sessionFollowedModels } = get()
        if (sessionFollowedModels.get(sessionId) === model) return
        set({ sessionFollowedModels: withNewest(sessionFollowedModels, sessionId, model) })
      },
      // An empty list removes the session's entry instead of being stored.
      saveSentChoices: (sessionId, sent) =>
        set(({ sessionSentChoices }) => ({
          sessionSentChoices: withNewest(sessionSentChoices, sessionId, sent.length > 0 ? sent : undefined),
        })),

      saveAgentModelForSession: (sessionId, agentName, providerId, modelId) => {
        const { sessionAgentModelSelections } = get()
        const models = sessionAgentModelSelections.get(sessionId)
        const known = models?.get(agentName)
        if (known?.providerId === providerId && known.modelId === modelId) return
        // Copied, since the old inner map still belongs to the previous state.
        const changed = new Map(models).set(agentName, { providerId, modelId })
        set({ sessionAgentModelSelections: withNewest(sessionAgentModelSelections, sessionId, changed) })
      },
      getAgentModelForSession: (sessionId, agentName) => get().sessionAgentModelSelections.get(sessionId)?.get(agentName) ?? null,

      saveAgentModelVariantForSession: (sessionId, agentName, providerId, modelId, variant) => {
        // Also ends the removal of a variant that was never stored: both sides are undefined then.
        if (get().getAgentModelVariantForSession(sessionId, agentName, providerId, modelId) === variant) return
        const { agentModelVariantSelections } = get()
        const sessionKey = scopedSessionKey(sessionId)
        const agents = agentModelVariantSelections.get(sessionKey)
        // Removal works its way outwards: when an agent's last variant goes, the agent's entry
        // goes, and when that was the last agent, so does the session's. No empty maps stay
        // behind.
        const variants = withEntry(agents?.get(agentName), modelMetadataKey(providerId, modelId), variant)
        const changed = withEntry(agents, agentName, unlessEmpty(variants))
        set({ agentModelVariantSelections: withNewest(agentModelVariantSelections, sessionKey, unlessEmpty(changed)) })
      },
      getAgentModelVariantForSession: (sessionId, agentName, providerId, modelId) => {
        const agents = get().agentModelVariantSelections.get(scopedSessionKey(sessionId))
        return agents?.get(agentName)?.get(modelMetadataKey(providerId, modelId))
      },

      // The variants lie under the key that includes the server, the other maps under the bare
      // session id.
      clearSessionSelections: (sessionId) =>
        set((state) => ({
          sessionModelSelections: without(state.sessionModelSelections, sessionId),
          sessionAgentSelections: without(state.sessionAgentSelections, sessionId),
          sessionFollowedAgents: without(state.sessionFollowedAgents, sessionId),
          sessionFollowedModels: without(state.sessionFollowedModels, sessionId),
          sessionSentChoices: without(state.sessionSentChoices, sessionId),
          sessionAgentModelSelections: without(state.sessionAgentModelSelections, sessionId),
          agentModelVariantSelections: without(state.agentModelVariantSelections, scopedSessionKey(sessionId)),
        })),
    }),
    {
      name: 'selection-store',
      version: 1,
      storage,
      partialize: pickStoredSelections,
      // zustand calls this when the saved version differs from the current one, and would discard
      // the data without it. The value goes on unchanged to merge, where readStoredSelections
      // reads it.
      migrate: (stored) => stored as StoredSelections,
      // The initial state comes first, so the actions and whatever was not stored remain.
      merge: (stored, initial) => ({ ...initial, ...readStoredSelections(stored) }),
      // Tells the storage what is already saved, in the same shape that partialize writes. After a
      // failed read state is undefined and nothing is marked.
      onRehydrateStorage: () => (state) => state && storage.markSaved(pickStoredSelections(state)),
    },
  ),
)

registerSessionForgetting('model-choices', ({ sessionId }) => useSelectionStore.getState().clearSessionSelections(sessionId))

/**
 * JSON keeps the two parts apart whatever characters they hold. The runtime key is read at each
 * call, so the same session id on another server has its own entry.
 */
function scopedSessionKey(sessionId: string): string {
  return JSON.stringify([getRuntimeKey(), sessionId])
}

// ---- maps, never changed in place

/** No value removes the entry. */
function withEntry<Value>(map: ReadonlyMap<string, Value> | undefined, key: string, value: Value | undefined): ReadonlyMap<string, Value> {
  const copy = new Map(map)
  // Only undefined deletes. null is stored, as a chosen variant needs it.
  if (value === undefined) copy.delete(key)
  else copy.set(key, value)
  return copy
}

/**
 * Setting an existing key keeps its old place in a Map, so the entry is removed first and added
 * again at the end: with a and b stored, writing a gives the order b, a.
 */
function withNewest<Value>(map: ReadonlyMap<string, Value>, key: string, value: Value | undefined): ReadonlyMap<string, Value> {
  return withEntry(without(map, key), key, value)
}

/**
 * Turns an empty map into the value that makes withEntry remove the entry around it.
 */
function unlessEmpty<Value>(map: ReadonlyMap<string, Value>): ReadonlyMap<string, Value> | undefined {
  return map.size > 0 ? map : undefined
}

/**
 * Gives back the same map when the key is absent, so clearing a session leaves the maps that never
 * held it identical for subscribers.
 */
function without<Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> {
  return map.has(key) ? withEntry(map, key, undefined) : map
}
