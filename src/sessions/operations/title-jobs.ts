import { create } from 'zustand'

// A title takes the small model a while: meanwhile the session may change, and nobody may ask for a second one.

export type SessionTitleTarget = { runtimeKey: string; directory: string; sessionID: string }

type PendingJob = { target: SessionTitleTarget; controller: AbortController }

export const useTitleJobsStore = create<{ pending: ReadonlyMap<string, PendingJob> }>()(() => ({ pending: new Map() }))

export function setTitleJob(key: string, job: PendingJob | null): void {
  useTitleJobsStore.setState(({ pending }) => {
    const next = new Map(pending)
    if (job) next.set(key, job)
    else next.delete(key)
    return { pending: next }
  })
}

/** A title that the user gives counts more than one that is still being thought of. */
export function cancelTitleJobs(sessionID: string): void {
  for (const { target, controller } of useTitleJobsStore.getState().pending.values()) {
    if (target.sessionID === sessionID) controller.abort()
  }
}
