import { useEffect } from 'react'
import { create } from 'zustand'
import {
  bindingReadSchema,
  instanceKey,
  type BindingRead,
  type HostRepository,
  type SourceControlInstance,
} from '../contract/source-control'
import { isPathWithin } from '../lib/paths'
import { callServer } from '../runtime/call-server'
import { SharedRequests } from '../runtime/opencode/shared-requests'
import { captureRuntime } from '../runtime/runtime-guard'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { explainFailure } from '../sessions/describe-failure'
import { onGitRefreshHint } from '../sync/events/git-refresh'
import { keepIfSame } from '../sync/same-content'
import { originalOfFolder, useSessionSpaces } from '../sessions/spaces/session-spaces'
import { onReturnToWindow } from '../ui/after-paint'
import { describeSignIns, useAccountsStore } from './accounts-store'

/** Whom the remotes of a repository are reached as. All its worktrees share that. */
type BindingsState = {
  /** By the id of the repository. */
  bindings: Readonly<Record<string, BindingRead>>
  /** By folder. */
  repositories: Readonly<Record<string, string>>
  failures: Readonly<Record<string, string>>
}

const initial: BindingsState = { bindings: {}, repositories: {}, failures: {} }

const useBindingsStore = create<BindingsState>()(() => initial)

/** For every answer that carries one. An older one than is known changes nothing, but addresses may have changed at any time. */
export function showBinding(read: BindingRead): void {
  const id = read.repository.repositoryId
  useBindingsStore.setState(({ bindings }) => {
    const held = bindings[id]
    return held && held.revision > read.revision ? {} : { bindings: { ...bindings, [id]: keepIfSame(held, read) } }
  })
}

const requests = new SharedRequests<void>()

/** Views that ask for it at the same time share the answer. */
export const loadBindingOnce = (directory: string): Promise<void> => requests.share(directory, () => loadBinding(directory))

/** After a change that was refused: what it was made from is out of date. */
export function reloadBinding(directory: string): Promise<void> {
  requests.forget(directory)
  return loadBindingOnce(directory)
}

async function loadBinding(directory: string): Promise<void> {
  const runtime = captureRuntime()
  const show = (change: (state: BindingsState) => Partial<BindingsState>) => runtime.isCurrent() && useBindingsStore.setState(change)
  try {
    const read = await callServer('/api/source-control/binding', bindingReadSchema, { directory })
    if (!runtime.isCurrent()) return
    showBinding(read)
    show(({ repositories, failures: { [directory]: _mended, ...failures } }) => {
      return { failures, repositories: { ...repositories, [directory]: read.repository.repositoryId } }
    })
  } catch (error) {
    show(({ failures }) => ({ failures: { ...failures, [directory]: explainFailure(error) } }))
  }
}

/** As far as some view has asked for it. */
export function peekBinding(directory: string): BindingRead | undefined {
  const { bindings, repositories } = useBindingsStore.getState()
  return bindings[repositories[originalOfFolder(directory)] ?? '']
}

/** Of the folder, and of the repositories in it that some view has shown. */
export function peekBindingsBelow(folder: string): BindingRead[] {
  const { bindings, repositories } = useBindingsStore.getState()
  const directory = originalOfFolder(folder)
  const ids = Object.entries(repositories).flatMap(([other, id]) => (other === directory || other.startsWith(`${directory}/`) ? id : []))
  return [...new Set(ids)].flatMap((id) => bindings[id] ?? [])
}

/** The usual repository of a folder, or the one in it that leads to what is meant where only that does, as far as some view has asked for it. */
export function peekFolderWith(usual: string, around: string, isMeant: (hosted: BindingRead['hosted'][number]) => boolean): string {
  const { bindings, repositories } = useBindingsStore.getState()
  const hasIt = (folder: string) => bindings[repositories[folder] ?? '']?.hosted.some(isMeant) === true
  if (hasIt(originalOfFolder(usual))) return usual
  return Object.keys(repositories).find((folder) => isPathWithin(folder, around) && hasIt(folder)) ?? usual
}

export function useFolderWith(...question: Parameters<typeof peekFolderWith>): string {
  return useBindingsStore(() => peekFolderWith(...question))
}

/** Who works with a repository at a host, as far as some view has asked for a folder of it. Null: whoever is in use there. */
export function peekAccountOf({ provider, instance, owner, repo }: SourceControlInstance & HostRepository): string | null {
  const isIt = (other: BindingRead['hosted'][number]) =>
    instanceKey(other) === instanceKey({ provider, instance }) && other.owner === owner && other.repo === repo
  const hosted = Object.values(useBindingsStore.getState().bindings).flatMap((binding) => binding.hosted)
  return hosted.find((one) => isIt(one) && one.isBound)?.accountId ?? null
}

/** What was read stays beside a failure. `isRepository`: only then is there something to ask for. */
export function useRepositoryBinding(folder: string, isRepository = true) {
  const directory = useSessionSpaces((state) => originalOfFolder(folder, state))
  const read = useBindingsStore(({ bindings, repositories }) => bindings[repositories[directory] ?? ''] ?? null)
  const failure = useBindingsStore(({ failures }) => failures[directory] ?? null)
  useEffect(() => {
    if (!isRepository) return undefined
    const load = () => void loadBindingOnce(directory)
    load()
    // Addresses are changed in terminals. The first one mostly comes from those of this window, or from an agent.
    const stopReturns = onReturnToWindow(load)
    const stopHints = onGitRefreshHint(({ directory: changed, paths }) => {
      const mayConcern = !paths && (isPathWithin(changed, directory) || isPathWithin(directory, changed))
      if (mayConcern && !peekBinding(directory)?.hosted.length) load()
    })
    return () => {
      stopReturns()
      stopHints()
    }
  }, [directory, isRepository])
  return { read, failure, reload: () => void reloadBinding(directory) }
}

/** All that some view has asked for. One folder stands for all worktrees. */
export function reloadBindings(): void {
  const folders = new Map(Object.entries(useBindingsStore.getState().repositories).map(([directory, id]) => [id, directory]))
  for (const directory of folders.values()) void reloadBinding(directory)
}

// Whoever signs in or out changes whom repositories are reached as.
useAccountsStore.subscribe(({ hosts }, before) => {
  if (before.hosts && hosts && hosts !== before.hosts && describeSignIns(hosts) !== describeSignIns(before.hosts)) reloadBindings()
})

registerRuntimeReset('caches', () => {
  requests.clear()
  useBindingsStore.setState(initial)
})
