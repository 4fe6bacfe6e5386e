import { create } from 'zustand'

/** The request that the user came to a session for. It shows before all others there. */
export const useWantedRequestStore = create<{ requestId: string | null }>()(() => ({ requestId: null }))
