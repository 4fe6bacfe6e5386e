import type { ConfigWriteAnswer } from '../contract/config'
import { captureRuntime } from '../runtime/runtime-guard'
import { requestConfig } from './config-requests'
import { showConfigRefreshNotice } from './opencode/config-refresh'
import { refreshConfigurationAfterRestart } from './opencode/reload-configuration'

// MCP servers and plugins bring commands, agents and providers of their own: after a change everything is read again.

/** The change is saved in any case. */
export type ConfigWriteResult = {
  ok: true
  /** The change counts once the user has restarted OpenCode. */
  requiresManualRestart?: true
  /** OpenCode did not take it up. */
  reloadFailed: boolean
  message?: string
  warning?: string
}

type ConfigWrite = Parameters<typeof requestConfig>[1] & {
  /** What the user reads while OpenCode starts anew. */
  notice: string
  /** Reads the list that was changed. */
  reload(): Promise<unknown>
}

const usualReloadDelay = 800

/** Fails with a text for the user when the server refuses. */
export async function writeConfiguration(path: string, { notice, reload, ...request }: ConfigWrite): Promise<ConfigWriteResult> {
  const runtime = captureRuntime()
  const answer = ((await requestConfig(path, request)) ?? {}) as ConfigWriteAnswer
  const { requiresManualRestart, requiresReload, reloadDelayMs: delayMs = usualReloadDelay, message, warning } = answer
  let reloadFailed = answer.reloadFailed === true
  if (requiresReload && !requiresManualRestart) {
    showConfigRefreshNotice(notice)
    try {
      await refreshConfigurationAfterRestart({ message, delayMs })
    } catch (error) {
      console.error('OpenCode did not come back with the changed configuration:', error)
      reloadFailed = true
    }
  }
  if (runtime.isCurrent()) await reload()
  return { ok: true, ...(requiresManualRestart && { requiresManualRestart }), reloadFailed, message, warning }
}
