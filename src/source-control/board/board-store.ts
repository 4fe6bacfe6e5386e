import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { BrowserMemory } from '../browser/use-browser'

type BoardState = {
  /** Null: that of the chat. */
  projectId: string | null
  /** In pixels. */
  listWidth: number
}

export const usualListWidth = 360

/** Where somebody was on the board, for as long as the window lives. */
export const useBoardStore = create<BoardState>()(() => ({ projectId: null, listWidth: usualListWidth }))

const memories = new Map<string, BrowserMemory>()

export function memoryOf(directory: string): BrowserMemory {
  const memory = memories.get(directory) ?? { query: '', chosen: null }
  memories.set(directory, memory)
  return memory
}

registerRuntimeReset('change-request-context', () => {
  memories.clear()
  useBoardStore.setState({ projectId: null })
})
