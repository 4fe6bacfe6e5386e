import type { OpenCodeClient } from '@opencode/client'
import { type ReactNode, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { getRuntimeKey } from '../runtime/endpoint'
import type { StreamTransport } from './events/event-pipeline'
import { type SyncContext, SyncContextObject, SyncDirectoryContext } from './sync-context'
import { WindowSync } from './window-sync'

export { useSyncContext } from './sync-context'

type Props = {
  /** OpenCode's client of the present server: another object after every switch. */
  sdk: OpenCodeClient
  /** How the user wants events to come. */
  transport: StreamTransport
  /** The folder on screen; empty: none. */
  directory: string
  children: ReactNode
}

/** Keeps the window's live copy of everything the agent does. Every page mounts one around its content. */
export function SyncProvider({ sdk, transport, directory, children }: Props) {
  const [sync] = useState(() => new WindowSync())
  const runtimeKey = getRuntimeKey()

  // Before any view of the first picture looks for the stores.
  useLayoutEffect(() => sync.mount(), [sync])
  useEffect(() => sync.connect({ sdk, transport }), [sync, sdk, transport, runtimeKey])
  useLayoutEffect(() => sync.showDirectory(directory), [sync, directory, runtimeKey])

  const context = useMemo<SyncContext>(
    () => ({
      childStores: sync.registry,
      messageLoader: sync.loader,
      runtimeKey,
      sdk,
      currentDirectory: sync.currentDirectory,
    }),
    [sync, runtimeKey, sdk],
  )
  const directoryContext = useMemo(() => ({ ...context, directory }), [context, directory])
  return (
    <SyncContextObject.Provider value={context}>
      <SyncDirectoryContext.Provider value={directoryContext}>{children}</SyncDirectoryContext.Provider>
    </SyncContextObject.Provider>
  )
}
