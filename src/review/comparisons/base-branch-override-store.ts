/*
 * Keeps the base ref chosen for a branch in a persisted store. Writing goes through
 * `setBaseBranchOverride`, and a reader needs the key from `baseBranchOverrideKey`.
 */
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { getRuntimeKey } from '../../runtime/endpoint'
import { createWindowStorage, joinEntries } from '../../shell/window-storage'

const mostOverrides = 100

type Overrides = { overrides: Record<string, string> }

/** The bases that somebody chose, by server, folder and branch. */
export const useBaseBranchOverrideStore = create<Overrides>()(
  persist((): Overrides => ({ overrides: {} }), {
    name: 'morvalen.git-base-branch',
    storage: createWindowStorage<Overrides>({ overrides: joinEntries }),
  }),
)

export function baseBranchOverrideKey(directory: string, branch: string): string {
  // As JSON the parts can't run together: folder `/a b` with branch `c` differs from `/a` with `b
  // c`.
  return JSON.stringify([getRuntimeKey(), directory, branch])
}

/** Null: whatever fits is taken again. */
export function setBaseBranchOverride(directory: string, branch: string, ref: string | null): void {
  const { overrides } = useBaseBranchOverrideStore.getState()
  const key = baseBranchOverrideKey(directory, branch)
  // A new key goes last, while a known one keeps its place. So the 101st entry pushes out the one
  // that was added first.
  const entries = ref ? Object.entries({ ...overrides, [key]: ref }) : Object.entries(overrides).filter(([known]) => known !== key)
  useBaseBranchOverrideStore.setState({ overrides: Object.fromEntries(entries.slice(-mostOverrides)) })
}
