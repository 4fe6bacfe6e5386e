import { isRecord } from '../../lib/is-record'
import { platformFetch } from '../platform-fetch'
import { joinServerPath } from '../server-address'

const longestSearch = 4_000

const path = '/health'

type Found = { serverId: string; /** Some servers send whoever comes by http on to https. */ address: string }

/** Who answers at an address, which learns nothing by the question. Null: nobody, or no server of ours. */
async function ask(address: string): Promise<Found | null> {
  try {
    const answer = await platformFetch(joinServerPath(address, path), { credentials: 'omit', signal: AbortSignal.timeout(longestSearch) })
    const health: unknown = await answer.json()
    if (!isRecord(health) || typeof health.serverId !== 'string') return null
    return {
      serverId: health.serverId,
      address: answer.redirected && answer.url.endsWith(path) ? answer.url.slice(0, -path.length) : address,
    }
  } catch {
    return null
  }
}

/** Undefined: nobody, or no server of ours. */
export async function readServerId(address: string): Promise<string | undefined> {
  return (await ask(address))?.serverId
}

/** Where the server that people have named wants to be reached. A browser may not follow it from http to https, but can ask there itself. */
export async function findServer(address: string): Promise<Found | null> {
  return (await ask(address)) ?? (address.startsWith('http:') ? ask(address.replace('http:', 'https:')) : null)
}
