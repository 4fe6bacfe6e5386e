import { create } from 'zustand'

/** The folders in which an action of a project runs, one a line: the same text as long as these are the same. */
export const useRunningActions = create<{ folders: string }>()(() => ({ folders: '' }))
