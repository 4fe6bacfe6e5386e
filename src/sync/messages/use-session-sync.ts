import { useMemo } from 'react'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { MessageLoader, OptimisticMessage } from './message-loader'
import { sortedSearch } from './message-order'
import { resyncPendingRequests } from '../requests/pending-requests-store'
import { readSession } from '../session-recovery'
import { settleSessionFromOutcome } from '../activity/settle-session'
import { type SyncContext, useSyncContext } from '../sync-context'

type Target = { directory: string; sessionID: string }
type OptimisticEntry = { sessionID: string; directory?: string }

/** Opens, pages and completes the histories of sessions. A missing folder means the one on screen. */
export function useSessionSync() {
  const context = useSyncContext()
  return useMemo(() => createSessionSync(context), [context])
}

/** By loader and target: all views share one opening of a session. */
const openings = new WeakMap<MessageLoader, Map<string, Promise<void>>>()

function createSessionSync(context: SyncContext) {
  const { childStores, messageLoader, currentDirectory, runtimeKey } = context
  const isCurrent = () => getRuntimeKey() === runtimeKey
  const folderOf = (directory?: string | null) => directory || currentDirectory.get()
  const snapshotOf = (sessionID: string, directory?: string | null) => {
    return messageLoader.getSnapshot({ directory: folderOf(directory), sessionID })
  }

  async function openSession(target: Target, force: boolean): Promise<void> {
    const { directory, sessionID } = target
    const store = childStores.ensureChild(directory, { bootstrap: false })
    const isStale = () => !isCurrent() || childStores.getChild(directory) !== store
    const isListed = sortedSearch(store.getState().session, sessionID).found
    const readRecord = () => readSession({ directory, store, isStale }, sessionID).catch((error: unknown) => {
      console.warn('[sync] failed to fetch session', sessionID, error)
    })
    await Promise.all([
      (force || !isListed) && readRecord(),
      // Of a loaded history the loader only checks whether it is outdated.
      messageLoader.ensure(target, { force }),
    ])
    if (!isStale()) settleSessionFromOutcome(store, sessionID)
  }

  function syncSession(sessionID: string, force = false, directory?: string | null): Promise<void> {
    const target = { directory: folderOf(directory), sessionID }
    if (!target.directory || !sessionID || !isCurrent()) return Promise.resolve()
    const running = openings.get(messageLoader) ?? new Map<string, Promise<void>>()
    openings.set(messageLoader, running)
    const key = [runtimeKey, target.directory, sessionID].join('\n')
    const held = running.get(key)
    if (held) return held
    const opening = openSession(target, force).finally(() => running.delete(key))
    running.set(key, opening)
    return opening
  }

  return {
    syncSession,
    ensureSessionRenderable: syncSession,
    prefetchSession(sessionID: string, directory: string): Promise<void> {
      return isCurrent() ? messageLoader.prefetch({ directory, sessionID }) : Promise.resolve()
    },
    loadMore: (sessionID: string, directory: string) => messageLoader.loadOlder({ directory, sessionID }),
    hasMore(sessionID: string, directory?: string): boolean {
      const { complete, cursor } = snapshotOf(sessionID, directory)
      return !complete && cursor !== undefined
    },
    isLoading: (sessionID: string, directory?: string) => snapshotOf(sessionID, directory).status === 'loading',
    isComplete: (sessionID: string, directory?: string) => snapshotOf(sessionID, directory).complete,

    /** Reads the session's open forms again. Answers whether there are any. */
    async recoverPendingQuestions(sessionID: string, directory?: string): Promise<boolean> {
      const folder = folderOf(directory)
      if (!sessionID || !folder || !isCurrent()) return false
      const store = childStores.ensureChild(folder, { priority: 'selected', reason: 'selected-session' })
      await resyncPendingRequests(folder, store, [sessionID], { includePermissions: false })
      return isCurrent() && (store.getState().form[sessionID]?.length ?? 0) > 0
    },

    optimistic: {
      add: ({ directory, ...entry }: OptimisticEntry & OptimisticMessage) => {
        messageLoader.optimisticAdd({ ...entry, directory: folderOf(directory) })
      },
      remove: ({ directory, ...entry }: OptimisticEntry & { messageID: string }) => {
        messageLoader.optimisticRemove({ ...entry, directory: folderOf(directory) })
      },
      confirm: ({ directory, ...entry }: OptimisticEntry & { messageID: string }) => {
        messageLoader.optimisticConfirm({ ...entry, directory: folderOf(directory) })
      },
    },
  }
}
