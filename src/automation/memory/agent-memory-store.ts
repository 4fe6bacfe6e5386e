/*
 * Keeps the agent's memories for the window in one store, and passes every change on to the
 * server. Components read it through the hook, which loads once on mounting and again whenever the
 * stream connects or an event says that memory has changed. Changes wait for the server's answer
 * and only then touch the list of their scope, so a rejected call leaves the store as it was and
 * the caller has to report it. Loads go through one queue, and each drops its result when the
 * project or the runtime has changed since.
 */
import { useEffect } from 'react'
import type { z } from 'zod'
import { create } from 'zustand'
import {
  type AllMemory,
  allMemorySchema,
  changedMemorySchema,
  type memoryChangeSchema,
  memoryDisabledCode,
  type MemoryEntry,
  type MemoryScope,
  type newMemorySchema,
  removedMemorySchema,
} from '../../contract/agent-memory'
import { oneAtATime } from '../../lib/in-turn'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { flushPendingSettingsSave } from '../../runtime/settings/saving'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { sendWithId } from '../context/unconfirmed'

/** What the agent keeps in mind: everywhere, and in one project. */
export type AgentMemory = AllMemory & {
  /**
   * Whose entries `project` holds. A reader with another id must not show them.
   */
  projectId: string | null
  /**
   * Also true once the server has answered that memory is disabled. A first load that fails leaves
   * it false.
   */
  isLoaded: boolean
}

const nothing: AgentMemory = { global: [], project: [], projectId: null, isLoaded: false }

const useAgentMemoryStore = create<AgentMemory>()(() => nothing)

const set = useAgentMemoryStore.setState
const inTurn = oneAtATime()
/** Never rejects. What can't be read stays as it was, and says so. */
export async function loadAgentMemory(projectId: string | null): Promise<void> {
  const runtime = captureRuntime()
  // Done before waiting for a turn, so that loads for the former project stop being current at
  // once. Global entries stay, as they belong to no project.
  if (projectId !== useAgentMemoryStore.getState().projectId) set({ projectId, project: [], projectFailed: undefined, isLoaded: false })
  // Asked again after each wait, since the project or the runtime may have changed meanwhile.
  const isCurrent = () => runtime.isCurrent() && useAgentMemoryStore.getState().projectId === projectId
  await inTurn(async () => {
    // The server refuses it until it knows that the user has switched it on.
    await flushPendingSettingsSave()
    if (!isCurrent()) return
    try {
      const found = await callServer('/api/agent-memory/all', allMemorySchema, { query: projectId ? { projectId } : {} })
      if (!isCurrent()) return
      const { global, project, globalFailed, projectFailed } = found
      // A list that could not be read keeps its former entries: with globalFailed set, only
      // `project` is replaced. Both flags are written each time, so a good answer clears an
      // earlier failure.
      set({
        ...(!globalFailed && { global }),
        ...(!projectFailed && { project }),
        globalFailed,
        projectFailed,
        isLoaded: true,
      })
    } catch (error) {
      if (!isCurrent()) return
      if (error instanceof ServerCallError && error.code === memoryDisabledCode) set({ ...nothing, projectId, isLoaded: true })
      else set({ globalFailed: true, projectFailed: true })
    }
  })
}

/** Keeps the memory of the project up to date while the component is mounted. There is none while the user has switched it off. */
export function useAgentMemory(projectId: string | null): AgentMemory {
  const isOn = useUIStore((state) => state.agentMemoryToolEnabled)
  useEffect(() => {
    if (!isOn) return
    const load = () => void loadAgentMemory(projectId)
    // Subscribed before the first load, so that a change made while it runs leads to another one.
    const stops = [
      subscribeAppEvents(({ type }) => type === 'agent-memory-changed' && load()),
      followStream(({ type }) => type === 'connected' && load()),
    ]
    load()
    return () => stops.forEach((stop) => stop())
  }, [projectId, isOn])
  const memory = useAgentMemoryStore()
  if (!isOn) return nothing
  // Something else in the window may be about another project.
  return memory.projectId === projectId ? memory : { ...memory, project: nothing.project }
}

export type MemoryPlace = { scope: MemoryScope; projectId: string | null; id: string }

/**
 * A global place may carry a project id too, which is left out of the query.
 */
const addressOf = ({ id, scope, projectId }: MemoryPlace) => {
  return { path: `/api/agent-memory/${encodeURIComponent(id)}`, query: { scope, ...(scope === 'project' && projectId && { projectId }) } }
}

type MemoryChange = z.input<typeof memoryChangeSchema>

export async function saveMemory(place: MemoryPlace, change: MemoryChange, keepalive: boolean): Promise<MemoryEntry> {
  const { path, query } = addressOf(place)
  const { entry } = await callServer(path, changedMemorySchema, { method: 'PATCH', query, body: change, keepalive })
  // Puts the server's version in place of the old one. If the entry has left the list meanwhile,
  // nothing is added.
  set(({ [place.scope]: entries }) => ({ [place.scope]: entries.map((other) => (other.id === entry.id ? entry : other)) }))
  return entry
}

/**
 * The id in `place` is not used: sendWithId supplies the one for the new entry.
 */
export async function createMemory(place: MemoryPlace, entry: Omit<z.input<typeof newMemorySchema>, 'id'>): Promise<void> {
  const { query } = addressOf(place)
  const created = await sendWithId(['memory', query, entry], (id) =>
    callServer('/api/agent-memory', changedMemorySchema, { method: 'POST', isRepeatable: true, query, body: { ...entry, id } }),
  )
  // A reload may have brought the new entry already, so it is taken out before it is put first.
  set(({ [place.scope]: entries }) => ({ [place.scope]: [created.entry, ...entries.filter(({ id }) => id !== created.entry.id)] }))
}

/** Agents are told of it from now on, though it reads like orders. */
export async function allowMemory(place: MemoryPlace, { title, body, version }: MemoryEntry): Promise<void> {
  await saveMemory(place, { title, body, version, isAllowed: true }, false)
}

export async function deleteMemory(place: MemoryPlace, keepalive: boolean): Promise<void> {
  const { path, query } = addressOf(place)
  await callServer(path, removedMemorySchema, { method: 'DELETE', query, keepalive })
  // Until the server has confirmed, the entry is still in the store. Whoever wants it gone sooner
  // has to hide it.
  set(({ [place.scope]: entries }) => ({ [place.scope]: entries.filter(({ id }) => id !== place.id) }))
}

// Replaces the state instead of merging, as `nothing` has no failure flags and a merge would leave
// old ones standing.
registerRuntimeReset('caches', () => set(nothing, true))
