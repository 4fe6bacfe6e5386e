import { create } from 'zustand'
import type { RepositoryReference } from '../../contract/trackers'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { ItemKind } from '../browser/use-browser'
import { createListMemory, type ListMemory } from '../browser/use-list-browser'

type BoardState = {
  /** Null: that of the chat. */
  projectId: string | null
  source: 'repository' | 'linear'
  /** In pixels. */
  listWidth: number
}

export const usualListWidth = 360

/** Where somebody was on the board, for as long as the window lives. */
export const useBoardStore = create<BoardState>()(() => ({ projectId: null, source: 'repository', listWidth: usualListWidth }))

const memories = new Map<string, ListMemory<RepositoryReference, ItemKind>>()

export function memoryOf(directory: string): ListMemory<RepositoryReference, ItemKind> {
  const memory = memories.get(directory) ?? createListMemory<RepositoryReference, ItemKind>()
  memories.set(directory, memory)
  return memory
}

/** For who asks for something else than where they were. */
export const forgetBoardPlaces = (): void => memories.clear()

registerRuntimeReset('caches', () => {
  memories.clear()
  useBoardStore.setState({ projectId: null })
})
