import type { ConfigFaultAnswer } from '../../contract/config'
import { ServerCallError } from '../../runtime/call-server'
import { isSameContent, withoutKeys } from '../../sync/same-content'
import { requestConfig } from '../config-requests'
import { useConfigStore } from '../config-store'

/** Looks whether OpenCode can use the configuration files of a folder. Never fails: without an answer what was known stays. */
export async function checkProjectConfig(directoryKey: string): Promise<void> {
  try {
    const { fault } = (await requestConfig('/api/config/fault', { directory: directoryKey })) as ConfigFaultAnswer
    const { projectConfigErrors: known } = useConfigStore.getState()
    if (isSameContent(known[directoryKey] ?? null, fault)) return
    useConfigStore.setState({ projectConfigErrors: fault ? { ...known, [directoryKey]: fault } : withoutKeys(known, [directoryKey]) })
  } catch (error) {
    // Of folders that belong to no project the server reads nothing.
    if (!(error instanceof ServerCallError)) console.warn('[ConfigStore] Failed to check the configuration:', error)
  }
}
