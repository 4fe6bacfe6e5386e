import { sessionAuth } from '../../src/contract/access'
import { pause } from '../../src/lib/pause'

const longestWait = 20_000
const pauseBetween = 1_000

/**
 * Where requests to a public address arrive: at the port of the tunnel, somewhere else, or nowhere as far as can be seen from here.
 * A provider needs a moment until it passes anything on.
 */
export async function findArrival(
  address: string,
  signal: AbortSignal,
  patience = longestWait,
): Promise<'tunnel' | 'elsewhere' | 'nowhere'> {
  const deadline = Date.now() + patience
  for (;;) {
    const answer = await fetch(`${address}/auth/session`, {
      redirect: 'manual',
      signal: AbortSignal.any([signal, AbortSignal.timeout(5_000)]),
    }).catch(() => null)
    if (answer && answer.status < 500) {
      const session = sessionAuth.safeParse(await answer.json().catch(() => null)).data
      return session?.authenticated === false && session.tunnelLocked ? 'tunnel' : 'elsewhere'
    }
    if (signal.aborted || Date.now() > deadline) return 'nowhere'
    await pause(pauseBetween)
  }
}
