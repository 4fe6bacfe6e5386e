import type { OpenCodeClient } from '@opencode/client'
import { createContext, useContext } from 'react'
import type { ChildStoreRegistry } from './directories/child-store-registry'
import type { MessageLoader } from './messages/message-loader'

/** What the views of a window read the live copy through. */
export type SyncContext = {
  childStores: ChildStoreRegistry
  messageLoader: MessageLoader
  runtimeKey: string
  sdk: OpenCodeClient
  /** The folder on screen, for views that need not follow it. */
  currentDirectory: CurrentDirectory
}

export type CurrentDirectory = {
  get(): string
  subscribe(listener: () => void): () => void
}

export const SyncContextObject = createContext<SyncContext | null>(null)
/** The same with the folder itself, for views that follow it. */
export const SyncDirectoryContext = createContext<(SyncContext & { directory: string }) | null>(null)

export function useSyncContext(): SyncContext {
  const context = useContext(SyncContextObject)
  if (!context) throw new Error('This view needs a SyncProvider around it')
  return context
}

export function useSyncDirectoryContext(): SyncContext & { directory: string } {
  const context = useContext(SyncDirectoryContext)
  if (!context) throw new Error('This view needs a SyncProvider around it')
  return context
}
