import { useMemo } from 'react'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { MessageLoader } from './message-loader'
import { sortedSearch } from './message-order'
import { readSession } from '../session-recovery'
import { settleSessionFromOutcome } from '../activity/settle-session'
import { type SyncContext, useSyncContext } from '../sync-context'

type Target = { directory: string; sessionID: string }

/** Opens and pages the histories of sessions. A missing folder means the one on screen. */
export function useSessionSync() {
  const context = useSyncContext()
  return useMemo(() => createSessionSync(context), [context])
}

/** By loader and target: all views share one opening of a session. */
const openings = new WeakMap<MessageLoader, Map<string, Promise<void>>>()

function createSessionSync(context: SyncContext) {
  const { childStores, messageLoader, currentDirectory, runtimeKey } = context
  const isCurrent = () => getRuntimeKey() === runtimeKey

  async function openSession(target: Target, force: boolean): Promise<void> {
    const { directory, sessionID } = target
    const store = childStores.ensureChild(directory, { bootstrap: false })
    const isStale = () => !isCurrent() || childStores.getChild(directory) !== store
    const isListed = sortedSearch(store.getState().session, sessionID).found
    const readRecord = () =>
      readSession({ directory, store, isStale }, sessionID).catch((error: unknown) => {
        console.warn('[sync] failed to fetch session', sessionID, error)
      })
    await Promise.all([
      (force || !isListed) && readRecord(),
      // Of a loaded history the loader only checks whether it is outdated.
      messageLoader.ensure(target, { force }),
    ])
    if (!isStale()) settleSessionFromOutcome(store, sessionID)
  }

  function ensureSessionRenderable(sessionID: string, force = false, directory?: string | null): Promise<void> {
    const target = { directory: directory || currentDirectory.get(), sessionID }
    if (!target.directory || !sessionID || !isCurrent()) return Promise.resolve()
    const running = openings.get(messageLoader) ?? new Map<string, Promise<void>>()
    openings.set(messageLoader, running)
    const key = [runtimeKey, target.directory, sessionID].join('\n')
    const held = running.get(key)
    // What it was loading has been given up where nothing loads any more, as when the session went into the archive.
    if (held && messageLoader.getSnapshot(target).status !== 'idle') return held
    const opening: Promise<void> = openSession(target, force).finally(() => {
      if (running.get(key) === opening) running.delete(key)
    })
    running.set(key, opening)
    return opening
  }

  return {
    ensureSessionRenderable,
    loadMore: (sessionID: string, directory: string) => messageLoader.loadOlder({ directory, sessionID }),
  }
}
