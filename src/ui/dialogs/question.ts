import { useSyncExternalStore } from 'react'

export type Question<Request, Decision> = {
  /** Answers when somebody decided. A newer request takes the place of an open one, which then gets the cautious answer. */
  ask: (request: Request) => Promise<Decision>
  answer: (decision: Decision) => void
  /** The open request, for the one dialog of the window that shows it. */
  useRequest: () => Request | null
}

let askedQuestions = 0

/** Whether some question of the window waits for its answer. */
export const isAnybodyAsked = (): boolean => askedQuestions > 0

/** Something that code outside the views asks a person through a dialog of the window. */
export function createQuestion<Request, Decision>(cautious: Decision): Question<Request, Decision> {
  let pending: { request: Request; resolve: (decision: Decision) => void } | null = null
  const listeners = new Set<() => void>()

  const settle = (decision: Decision, next: typeof pending) => {
    const settled = pending
    pending = next
    askedQuestions += Number(next !== null) - Number(settled !== null)
    for (const listener of listeners) listener()
    settled?.resolve(decision)
  }
  return {
    ask: (request) => new Promise((resolve) => settle(cautious, { request, resolve })),
    answer: (decision) => settle(decision, null),
    useRequest: () =>
      useSyncExternalStore(
        (listener) => {
          listeners.add(listener)
          return () => listeners.delete(listener)
        },
        () => pending?.request ?? null,
      ),
  }
}
