import { create } from 'zustand'

export type NotesSectionName = 'notes' | 'todos' | 'plans' | 'memory'

/** What all panels show: who looks for the to-dos of one project mostly wants those of the next one, too. */
export const useNotesPanelStore = create<{ section: NotesSectionName }>()(() => ({ section: 'notes' }))
