import { create } from 'zustand'

/** The comment that somebody looks for. Its card comes into view wherever it stands, and clears this. */
export const useShownCommentStore = create<{ id: string | null }>(() => ({ id: null }))
