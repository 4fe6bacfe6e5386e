import { create } from 'zustand'

// A search may find its words in a thought, which is folded away. It says so here, and the thought opens.

const useReasoningReveal = create<{ messageId: string | null; count: number }>()(() => ({ messageId: null, count: 0 }))

/** Null: no thought is wanted any more. */
export function requestReasoningReveal(messageId: string | null): void {
  useReasoningReveal.setState(({ count }) => ({ messageId, count: count + 1 }))
}

/** Another number for each request that means this message, else 0. */
export function useReasoningRevealRequest(messageId: string): number {
  return useReasoningReveal((state) => (state.messageId === messageId ? state.count : 0))
}
