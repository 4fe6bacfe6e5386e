/*
 * Fills one folder's store by running seven reads at once: five required ones and two optional
 * ones. Each read goes through a retry and the request queue, and writes its own part into the
 * store as soon as it arrives. The status goes to 'partial' before the reads and to 'complete'
 * only after all have settled and no required one failed. A run can be overtaken while it waits,
 * so staleness is checked before each request, before effects outside `set`, and once more at the
 * end.
 */
import { captureRuntime } from '../../runtime/runtime-guard'
import { opencodeClient } from '../../runtime/opencode/client'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import { queueConfigRequest } from '../../runtime/opencode/request-limiter'
import type { FormRequest, PermissionRequest } from '../../runtime/opencode/records'
import { reconcileRunningShells } from '../activity/background-shells-store'
import type { ChildStore, ChildStoreState } from './child-store'
import type { GlobalSync } from '../global-sync-state'
import { neighbour } from '../neighbours'
import { fetchPendingRequestsReconciled, fetchSessionStatusesReconciled } from '../reconciled-fetch'
import { retryTransient } from '../retry'
import { keepIfSame } from '../same-content'

export type Initialization = {
  directory: string
  store: ChildStore
  /**
   * The global state fills gaps: its configuration stands in at first, its projects give an early
   * project id, and its path gives the home folder.
   */
  global: Pick<GlobalSync, 'config' | 'projects' | 'path'>
  isStale(): boolean
  /** Writes into the store, unless the run is stale. */
  set(change: Partial<ChildStoreState>): void
}

/**
 * Reads what a folder needs beside its sessions: who is at work, what waits for the user, the configuration and the
 * location. Rejects with the first failure of these; the rest may fail.
 */
export async function initializeDirectory(run: Initialization): Promise<'complete' | 'stale'> {
  const { directory, store, global, isStale, set } = run
  const runtime = captureRuntime()
  const read = <Result>(task: () => Promise<Result>) =>
    retryTransient(() =>
      queueConfigRequest(() => {
        // Checked inside the queued task, so a run overtaken while waiting in the queue or between
        // two attempts sends no further request.
        if (isStale() || !runtime.isCurrent()) throw new Error('Directory initialization superseded')
        return task()
      }),
    )
  const setIfChanged = <Name extends 'config' | 'path' | 'vcs'>(name: Name, value: ChildStoreState[Name]) => {
    // Passing the held value on when nothing differs spares views that compare by identity.
    set({ [name]: keepIfSame(store.getState()[name], value) } as Partial<ChildStoreState>)
  }

  const project = global.projects.find(({ worktree }) => worktree === directory)
  // The folder may be the worktree of a known project, which gives an id before the location is
  // read. If not, the held project is left untouched.
  set({ status: 'partial', ...(project && { project: project.id }) })
  // Only an empty configuration is bridged with the global one; a configuration the store already
  // holds stays until the folder's own arrives.
  if (isEmpty(store.getState().config) && !isEmpty(global.config)) publishConfig(global.config)

  const required = [
    read(async () => {
      const statuses = await fetchSessionStatusesReconciled(store, async () => {
        const active = await opencodeClient.getActiveSessionStatuses(directory)
        // A missing answer has to count as a failure. Taken as an empty list, it would show every
        // session as idle.
        if (!active) throw new Error('session.active failed')
        return active
      })
      // Both go in one change, so nobody sees the ready flag beside the old statuses.
      set({ session_status: keepIfSame(store.getState().session_status, statuses), sessionStatusReady: true })
    }),
    read(async () => {
      const fetch = () => opencodeClient.listPendingForms({ directories: [directory] })
      const form = await fetchPendingRequestsReconciled(store, (state) => state.form, fetch, readFormEvent)
      set({ form: keepIfSame(store.getState().form, form) })
    }),
    read(async () => {
      const fetch = () => opencodeClient.listPendingPermissions({ directories: [directory] })
      const permission = await fetchPendingRequestsReconciled(store, (state) => state.permission, fetch, readPermissionEvent)
      set({ permission: keepIfSame(store.getState().permission, permission) })
    }),
    read(async () => publishConfig(await opencodeClient.getConfig(directory))),
    read(async () => {
      const location = await opencodeClient.getLocation(directory)
      // The id from the location replaces the one guessed from the global projects.
      set({ project: location.project.id })
      setIfChanged('path', { directory: location.directory, worktree: location.project.directory, home: global.path.home })
    }),
  ]
  const optional = [
    read(async () => {
      // Taken inside the task, so a retry compares with what the store holds at that attempt.
      const before = store.getState().vcs
      const vcs = await opencodeClient.getVcs(directory)
      // An event that came meanwhile is newer.
      if (store.getState().vcs === before) setIfChanged('vcs', vcs)
    }),
    read(async () => {
      const { shells } = await opencodeClient.listRunningShells(directory)
      // This writes outside the run's `set`, so staleness needs a check of its own.
      if (!isStale()) reconcileRunningShells(directory, shells)
    }),
  ]
  const [requiredResults, optionalResults] = await Promise.all([Promise.allSettled(required), Promise.allSettled(optional)])
  // Comes before the failures are looked at: an overtaken run makes its remaining reads reject,
  // and that is no failure to report.
  if (isStale()) return 'stale'
  const lost = firstFailure(optionalResults)
  if (lost) console.warn(`[bootstrap] optional enrichment failed for ${directory}`, lost.reason)
  const failure = firstFailure(requiredResults)
  if (failure) {
    console.warn(`[bootstrap] environment initialization failed for ${directory}`, failure.reason)
    // The status stays 'partial' here, while whatever the other reads brought remains in the
    // store.
    throw failure.reason
  }
  set({ status: 'complete' })
  return 'complete'

  function publishConfig(config: ChildStoreState['config']): void {
    // The neighbour is told directly rather than through `set`, so a stale run must stop here.
    if (isStale()) return
    setIfChanged('config', config)
    neighbour('publishDirectoryConfig')?.(directory, config)
  }
}

/**
 * Tells the reconciling fetch what an event did: a request that was opened, null in its place for
 * one that is settled, or null altogether for an event that is not about forms.
 */
function readFormEvent(event: OpenCodeEvent): { id: string; request: FormRequest | null } | null {
  if (event.type === 'form.created') return { id: event.properties.form.id, request: event.properties.form }
  return event.type === 'form.settled' ? { id: event.properties.formID, request: null } : null
}

function readPermissionEvent(event: OpenCodeEvent): { id: string; request: PermissionRequest | null } | null {
  if (event.type === 'permission.asked') return { id: event.properties.id, request: event.properties }
  return event.type === 'permission.replied' ? { id: event.properties.requestID, request: null } : null
}

/**
 * First by position in the list, not by time: if permissions fail before statuses do, the reason
 * of the statuses is still the one found.
 */
function firstFailure(results: PromiseSettledResult<unknown>[]): PromiseRejectedResult | undefined {
  return results.find((result) => result.status === 'rejected')
}

function isEmpty(record: object): boolean {
  return Object.keys(record).length === 0
}
