import { captureRuntime } from '../../runtime/runtime-guard'
import { useConfigStore } from '../config-store'
import { invalidateProviderCache, loadProviders } from './load-providers'

/** Enough to be done soon, few enough to leave room for what the user does meanwhile. */
const mostAtOnce = 3

/** Reads the providers of every folder that the store knows anew, the active one first. */
export async function reloadProvidersEverywhere(source: string): Promise<void> {
  const runtime = captureRuntime()
  const { activeDirectoryKey, directoryScoped } = useConfigStore.getState()
  const waiting = [...new Set([activeDirectoryKey, ...Object.keys(directoryScoped)])].filter(Boolean)
  invalidateProviderCache()
  const work = async () => {
    for (let directory = waiting.shift(); directory && runtime.isCurrent(); directory = waiting.shift()) {
      await loadProviders({ directory, source, fresh: true })
    }
  }
  await Promise.all(Array.from({ length: mostAtOnce }, work))
}
