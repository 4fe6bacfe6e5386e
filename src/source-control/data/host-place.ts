import { useMemo } from 'react'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import {
  findUsualRepository,
  originOf,
  type BindingRead,
  type HostRepository,
  type SourceControlContext,
  type SourceControlInstance,
} from '../../contract/source-control'

/** Where issues and pull requests are, and who reads them. */
export type HostPlace =
  | { state: 'loading' }
  | { state: 'failed'; message: string; reload(): void }
  | { state: 'no-repository' }
  /** No remote leads to a host that is known. */
  | { state: 'none' }
  | { state: 'signed-out'; host: SourceControlInstance }
  | { state: 'ready'; context: SourceControlContext }

export type HostedRepository = BindingRead['hosted'][number]

/** Null: nobody is signed in there. All that is read from hosts is known by its context as text, so its fields have one order. */
export function contextOf({ provider, instance, accountId, owner, repo }: HostedRepository): SourceControlContext | null {
  return accountId === null ? null : { provider, instance, accountId, owner, repo }
}

export const isSameRepository = (one: HostRepository, other: HostRepository) => {
  return `${one.owner}/${one.repo}`.toLowerCase() === `${other.owner}/${other.repo}`.toLowerCase()
}

/** `item`: what lies in one of the repository's hosts, and can be asked for only there. Left out: what the repository as a whole has. */
export function useHostPlace(directory: string, isRepository?: boolean, item?: HostRepository & { origin: string }): HostPlace {
  const { read, failure, reload } = useRepositoryBinding(directory, isRepository)
  const there = item ? read?.hosted.filter((hosted) => originOf(hosted) === item.origin) : read?.hosted
  const hosted =
    (item && there?.find((one) => one.accountId !== null && isSameRepository(one, item))) ?? (there && findUsualRepository(there))
  // The repository as text, which changes only when what it says does: what is loaded hangs on it.
  const text = hosted && JSON.stringify(hosted)
  return useMemo((): HostPlace => {
    if (text) {
      const found = JSON.parse(text) as HostedRepository
      const context = contextOf(found)
      return context ? { state: 'ready', context } : { state: 'signed-out', host: { provider: found.provider, instance: found.instance } }
    }
    if (read) return { state: 'none' }
    return failure ? { state: 'failed', message: failure, reload } : { state: 'loading' }
  }, [text, read, failure, reload])
}

/** The place of an item that lies in another repository, such as the one that this was forked from. */
export function placeOfItem(context: SourceControlContext, { owner, repo }: HostRepository): SourceControlContext {
  return { ...context, owner, repo }
}
