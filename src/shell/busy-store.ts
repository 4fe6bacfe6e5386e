import { create } from 'zustand'

/** Something takes the whole window for a moment: nothing in it can be used meanwhile. */
export const useBusyStore = create<{ isUpdating: boolean }>()(() => ({ isUpdating: false }))

let running = 0

/** Covers the window until the task has ended. */
export async function blockWindowWhile<Result>(task: Promise<Result>): Promise<Result> {
  running += 1
  useBusyStore.setState({ isUpdating: true })
  try {
    return await task
  } finally {
    running -= 1
    useBusyStore.setState({ isUpdating: running > 0 })
  }
}
