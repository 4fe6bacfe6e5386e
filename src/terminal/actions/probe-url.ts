import { isRecord } from '../../lib/is-record'
import { parseUrl } from '../../lib/parse-url'
import { isOpenedForward } from '../../runtime/hosts/ssh-forwards'
import { runtimeFetch } from '../../runtime/request'
import { isLoopbackHost } from '../../runtime/server-address'

/** In milliseconds. */
const timeout = 1500

/**
 * Whether something answers at an address of the machine that has this folder: the server's, or an isolated space. Never fails; other
 * machines are taken to answer.
 */
export async function probeUrlReachable(address: string, { directory }: { directory: string }): Promise<boolean> {
  const url = parseUrl(address)
  if (!url || !['http:', 'https:'].includes(url.protocol)) return false
  if (!isLoopbackHost(url.hostname)) return true
  if (isOpenedForward(address)) return isAnsweringHere(url.origin)
  try {
    const response = await runtimeFetch('/api/system/probe-url', {
      method: 'POST',
      // Whatever wrote the address may have put an order into its path.
      body: JSON.stringify({ url: `${url.origin}/`, directory }),
      headers: { 'content-type': 'application/json' },
      cache: 'no-store',
      signal: AbortSignal.timeout(timeout),
    })
    const answer: unknown = await response.json()
    return response.ok && isRecord(answer) && answer.ok === true
  } catch {
    return false
  }
}

async function isAnsweringHere(origin: string): Promise<boolean> {
  const request: RequestInit = { mode: 'no-cors', credentials: 'omit', cache: 'no-store', signal: AbortSignal.timeout(timeout) }
  return fetch(origin, request).then(
    () => true,
    () => false,
  )
}
