/*
 * Turns the server's `/health` answer into a short diagnosis, with null for no known trouble and
 * an exception for an answer that isn't ok.
 */
import { serverHealth } from '../../../contract/access'
import { translateFailure } from '../../../i18n/translate-failure'
import { runtimeFetch } from '../../../runtime/request'

/** Why OpenCode isn't there, as far as the server knows. */
export type StartupDiagnostics = { error: string | null; binary: string | null }

/**
 * `partial` lets a server leave out any of these fields.
 */
const health = serverHealth
  .pick({
    isOpenCodeReady: true,
    openCodeRunning: true,
    lastOpenCodeError: true,
    openCodeTrouble: true,
    opencodeBinaryResolved: true,
    lastOpenCodeLaunchDiagnostics: true,
  })
  .partial()

/** Null while nothing speaks against OpenCode. */
export async function fetchStartupDiagnostics(
  signal: AbortSignal,
  request: typeof runtimeFetch = runtimeFetch,
): Promise<StartupDiagnostics | null> {
  const response = await request('/health', { cache: 'no-store', signal })
  if (!response.ok) throw new Error(`/health: ${response.status}`)
  const {
    isOpenCodeReady,
    openCodeRunning,
    lastOpenCodeError,
    openCodeTrouble: trouble,
    opencodeBinaryResolved,
    lastOpenCodeLaunchDiagnostics: launch,
  } = health.parse(await response.json())
  // Only an explicit `false` counts as trouble: `{}` gives null, and so does a ready OpenCode with
  // `openCodeRunning: false`.
  if (isOpenCodeReady || (isOpenCodeReady !== false && openCodeRunning !== false)) return null
  // The translated trouble comes before the raw error, and a wrapper's `sourceBinary` before the
  // resolved path and the launched binary.
  return {
    error: (trouble && translateFailure(trouble.code, trouble)) || lastOpenCodeError || null,
    binary: launch?.sourceBinary || opencodeBinaryResolved || launch?.binary || null,
  }
}
