import { useMemo } from 'react'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import type { SourceControlContext, SourceControlInstance } from '../../contract/source-control'

/** Where the issues and pull requests of a folder are, and who reads them. */
export type HostPlace =
  | { state: 'loading' }
  | { state: 'failed'; message: string; reload(): void }
  /** No remote leads to a host that is known. */
  | { state: 'none' }
  | { state: 'signed-out'; host: SourceControlInstance }
  | { state: 'ready'; context: SourceControlContext; remote: string }

export function useHostPlace(directory: string, isRepository?: boolean): HostPlace {
  const { read, failure, reload } = useRepositoryBinding(directory, isRepository)
  const hosted = read?.hosted.find(({ accountId }) => accountId !== null) ?? read?.hosted[0]
  // The repository as text, which changes only when what it says does: what is loaded hangs on it.
  const text = hosted && JSON.stringify(hosted)
  return useMemo((): HostPlace => {
    if (text) {
      const { remote, accountId, provider, instance, owner, repo } = JSON.parse(text) as NonNullable<typeof hosted>
      const host = { provider, instance }
      return accountId === null ? { state: 'signed-out', host } : { state: 'ready', remote, context: { ...host, accountId, owner, repo } }
    }
    if (read) return { state: 'none' }
    return failure ? { state: 'failed', message: failure, reload } : { state: 'loading' }
  }, [text, read, failure, reload])
}

/** The place of an item that lies in another repository, such as the one that this was forked from. */
export function placeOfItem(context: SourceControlContext, { owner, repo }: { owner: string; repo: string }): SourceControlContext {
  return { ...context, owner, repo }
}
