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

/** For a turn that is come upon from below, as most are. */
export function windowFromEnd(messageCount: number): TurnWindow {
  return { hiddenHead: Math.max(0, messageCount - windowSize), hiddenTail: 0 }
}

/** For a turn that is unfolded at its top. */
export function windowFromStart(messageCount: number): TurnWindow {
  return { hiddenHead: 0, hiddenTail: Math.max(0, messageCount - windowSize) }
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
