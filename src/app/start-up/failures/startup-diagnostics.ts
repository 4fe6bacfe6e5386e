import { serverHealth } from '../../../contract/access'
import { runtimeFetch } from '../../../runtime/request'

/** Why OpenCode isn't there, as far as the server knows. */
export type StartupDiagnostics = { error: string | null; binary: string | null }

const health = serverHealth
  .pick({
    isOpenCodeReady: true,
    openCodeRunning: true,
    lastOpenCodeError: true,
    opencodeBinaryResolved: true,
    lastOpenCodeLaunchDiagnostics: true,
  })
  .partial()

/** Null while nothing speaks against OpenCode. */
export async function fetchStartupDiagnostics(
  signal: AbortSignal,
  request: typeof runtimeFetch = runtimeFetch,
): Promise<StartupDiagnostics | null> {
  const response = await request('/health', { headers: { Accept: 'application/json' }, cache: 'no-store', signal })
  if (!response.ok) throw new Error(`Startup diagnostics request failed (${response.status})`)
  const {
    isOpenCodeReady,
    openCodeRunning,
    lastOpenCodeError,
    opencodeBinaryResolved,
    lastOpenCodeLaunchDiagnostics: launch,
  } = health.parse(await response.json())
  if (isOpenCodeReady || (isOpenCodeReady !== false && openCodeRunning !== false)) return null
  return { error: lastOpenCodeError || null, binary: launch?.sourceBinary || opencodeBinaryResolved || launch?.binary || null }
}
