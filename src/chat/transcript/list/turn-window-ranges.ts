import { createContext, useContext } from 'react'

/** How many of a turn's messages, from its start and from its end, are left out and stood in for by spacers. */
export type TurnWindow = { hiddenHead: number; hiddenTail: number }

/** The windows of one message list. They outlive the rows, which come and go as the reader scrolls. */
export type TurnWindowRanges = {
  range(turnId: string): TurnWindow | undefined
  setRange(turnId: string, window: TurnWindow): void
  subscribe(listener: () => void): () => void
}

const windowSize = 24

export const fullTurnWindow: TurnWindow = { hiddenHead: 0, hiddenTail: 0 }

/** As many messages as a window begins with, the one at `index` in their middle where it can be. */
export function windowAround(index: number, messageCount: number): TurnWindow {
  const hiddenHead = Math.max(0, Math.min(index - windowSize / 2, messageCount - windowSize))
  return { hiddenHead, hiddenTail: Math.max(0, messageCount - hiddenHead - windowSize) }
}

export function createTurnWindowRanges(): TurnWindowRanges {
  const windows = new Map<string, TurnWindow>()
  const listeners = new Set<() => void>()
  return {
    range: (turnId) => windows.get(turnId),
    setRange(turnId, window) {
      windows.set(turnId, window)
      for (const listener of listeners) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

export const TurnWindowRangesContext = createContext<TurnWindowRanges | null>(null)

/** Null outside of a message list. */
export function useTurnWindowRanges(): TurnWindowRanges | null {
  return useContext(TurnWindowRangesContext)
}
