import { create } from 'zustand'
import type { SessionRecord } from '../../runtime/opencode/records'

/** The chat whose first prompt other models are to get, too: there is a dialog for it. */
export const useAskedChat = create<{ asked: { session: SessionRecord; promptId: string } | null }>()(() => ({ asked: null }))
