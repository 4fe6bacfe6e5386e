import { create } from 'zustand'

/** The first chord of two, such as "mod+k", while it waits for the second. */
export const useWaitingChord = create<{ chord: string | null }>()(() => ({ chord: null }))
