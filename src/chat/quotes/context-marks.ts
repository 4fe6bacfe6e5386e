import { createContext, useContext } from 'react'
import type { QuoteAnchor } from '../../sync/comment-draft-storage'

// Quotes that wait in the composer stay marked in the transcript. The two know each other only through their column's publisher.

export type ContextMark = {
  /** The id of the draft in the composer. */
  id: string
  messageId: string
  anchor: QuoteAnchor
  comment: string
  updateComment(text: string): void
  remove(): void
}

type RevealHandler = (messageId: string, anchor: QuoteAnchor) => void

export type ContextMarkPublisher = {
  /** Replaces the marks of this owner. */
  publishMarks(owner: string, marks: readonly ContextMark[]): void
  /** The mark whose chip the user points at. */
  focusMark(id: string | null): void
  /** Brings the quoted place into view. */
  reveal: RevealHandler
  subscribe(listener: () => void): () => void
  getMarks(): readonly ContextMark[]
  getChipFocus(): string | null
  setRevealHandler(handler: RevealHandler | null): void
}

export function createContextMarkPublisher(): ContextMarkPublisher {
  const marksByOwner = new Map<string, readonly ContextMark[]>()
  const listeners = new Set<() => void>()
  let marks: readonly ContextMark[] = []
  let chipFocus: string | null = null
  let revealHandler: RevealHandler | null = null
  const notify = () => listeners.forEach((listener) => listener())

  return {
    publishMarks(owner, published) {
      if (published.length > 0) marksByOwner.set(owner, published)
      else if (!marksByOwner.delete(owner)) return
      marks = [...marksByOwner.values()].flat()
      notify()
    },
    focusMark(id) {
      if (id === chipFocus) return
      chipFocus = id
      notify()
    },
    reveal: (messageId, anchor) => revealHandler?.(messageId, anchor),
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    getMarks: () => marks,
    getChipFocus: () => chipFocus,
    setRevealHandler: (handler) => void (revealHandler = handler),
  }
}

export const ContextMarksContext = createContext<ContextMarkPublisher | null>(null)

/** Null outside a chat column. */
export function useContextMarkPublisher(): ContextMarkPublisher | null {
  return useContext(ContextMarksContext)
}
