import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { persistedStoreStorage } from '../../runtime/storage'

/** The action that was started or stopped last, by project. */
export const useLastActions = create<{ ids: Readonly<Record<string, string>> }>()(
  persist(() => ({ ids: {} }), { name: 'last-project-actions', storage: persistedStoreStorage }),
)

export function noteLastAction(projectId: string, actionId: string): void {
  useLastActions.setState(({ ids }) => ({ ids: { ...ids, [projectId]: actionId } }))
}
