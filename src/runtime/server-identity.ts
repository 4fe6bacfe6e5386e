import { isRecord } from '../lib/is-record'
import { noteServer } from './page-server'
import { runtimeFetch } from './request'
import { captureRuntime } from './runtime-guard'

// An address says little: a server with other data, or another machine, may answer there the next time.

const longestAnswer = 5_000

/** Who answers the window now. Null: nobody. */
export async function askServerId(): Promise<string | null> {
  const runtime = captureRuntime()
  try {
    const answer: unknown = await (await runtimeFetch('/health', { signal: AbortSignal.timeout(longestAnswer) })).json()
    if (!isRecord(answer) || typeof answer.serverId !== 'string') return null
    if (runtime.isCurrent()) noteServer(answer.serverId)
    return answer.serverId
  } catch {
    return null
  }
}
