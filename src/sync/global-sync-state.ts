import { create } from 'zustand'
import type { ConfigRecord } from '../runtime/opencode/conversion/convert-records'
import type { ProjectRecord } from '../runtime/opencode/records'

/** What the window knows of OpenCode as a whole. */
export type GlobalSync = {
  /** The first reading is over, whether it worked or not. */
  ready: boolean
  path: { directory: string; worktree: string; home: string }
  projects: ProjectRecord[]
  config: ConfigRecord
  /** Why OpenCode could not be reached. */
  error?: Error
}

const initial: GlobalSync = { ready: false, path: { directory: '', worktree: '', home: '' }, projects: [], config: {} }

export const GlobalSyncState = create<GlobalSync>()(() => initial)

export const useGlobalSyncState = GlobalSyncState

export function resetGlobalSyncState(): void {
  GlobalSyncState.setState(initial, true)
}
