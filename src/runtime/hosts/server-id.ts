import { isRecord } from '../../lib/is-record'
import { platformFetch } from '../platform-fetch'
import { joinServerPath } from '../server-address'

const longestSearch = 4_000

/** Who answers at an address, which learns nothing by the question. Undefined: nobody, or no server of ours. */
export async function readServerId(address: string): Promise<string | undefined> {
  try {
    const answer = await platformFetch(joinServerPath(address, '/health'), { credentials: 'omit', signal: AbortSignal.timeout(longestSearch) })
    const health: unknown = await answer.json()
    return isRecord(health) && typeof health.serverId === 'string' ? health.serverId : undefined
  } catch {
    return undefined
  }
}
