import { create } from 'zustand'

/** By draft id, the words of the first message that is on its way. A second one would make a second session. */
const useStartingDrafts = create<Record<number, string | undefined>>()(() => ({}))

export function isDraftStarting(draftId: number): boolean {
  return useStartingDrafts.getState()[draftId] !== undefined
}

/** Undefined while none is on its way. */
export function useStartingMessage(draftId: number | null): string | undefined {
  return useStartingDrafts((texts) => (draftId === null ? undefined : texts[draftId]))
}

export function setStartingMessage(draftId: number, text: string | undefined): void {
  useStartingDrafts.setState({ [draftId]: text })
}
