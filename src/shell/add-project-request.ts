/*
 * Keeps the dialog's open state in one store, which plain functions set and clear without a hook.
 */
import { create } from 'zustand'

export type AddProjectMode = 'add' | 'clone'

/** Null while the dialog is closed. */
export const useAddProjectRequest = create<{ request: { mode: AddProjectMode } | null }>()(() => ({ request: null }))

export function openAddProjectDialog({ mode = 'add' }: { mode?: AddProjectMode } = {}): void {
  // A new object each time, so asking again for the same mode still notifies subscribers.
  useAddProjectRequest.setState({ request: { mode } })
}

export function closeAddProjectDialog(): void {
  useAddProjectRequest.setState({ request: null })
}
