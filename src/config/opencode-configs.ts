/*
 * Keeps the last configuration published for each folder and hands it to subscribers. It is stored
 * before the listeners run, so one that reads it back gets the new value.
 */
import type { ConfigRecord } from '../runtime/opencode/conversion/convert-records'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { enterNeighbour } from '../sync/neighbours'
import { directoryKeyOf } from './directory-key'

// OpenCode's configuration of each folder, as the sync layer read it last. It may hold keys: in memory only.

type Listener = (directory: string, config: ConfigRecord) => void

const configs = new Map<string, ConfigRecord>()
const listeners = new Set<Listener>()

export function publishDirectoryConfig(directory: string, config: ConfigRecord): void {
  const key = directoryKeyOf(directory)
  // A directory without a key is dropped: nothing is stored and no listener hears of it.
  if (!key) return
  configs.set(key, config)
  for (const listener of listeners) listener(key, config)
}

export function getSyncedDirectoryConfig(directory: string): ConfigRecord | undefined {
  return configs.get(directoryKeyOf(directory) ?? '')
}

export function subscribeDirectoryConfig(listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

enterNeighbour('publishDirectoryConfig', publishDirectoryConfig)
// Subscriptions outlive the reset, and listeners are not told that the configurations are gone.
registerRuntimeReset('config', () => configs.clear())
