import { signedIn } from '../../contract/access'
import { platformFetch } from '../platform-fetch'
import { withoutTrailingSlash } from '../server-address'
import { normalizeHostUrl } from './host-addresses'

// Whoever makes a server public by a tunnel gets a link for others, which lets them in for a while.

const entrance = '/auth/tunnel'

/** What of it is saved, and the link itself where it is one. That has a secret in it, which nobody should save. Null: it is no address. */
export function parseServerAddress(text: string): { persistedUrl: string; redeemUrl?: string } | null {
  const redeemUrl = normalizeHostUrl(text)
  if (!redeemUrl) return null
  const { origin, pathname } = new URL(redeemUrl)
  if (!pathname.endsWith(entrance)) return { persistedUrl: redeemUrl }
  return { persistedUrl: withoutTrailingSlash(origin + pathname.slice(0, -entrance.length)), redeemUrl }
}

/** The token that a window gets for the link. Null: the server doesn't take it any more. Rejects when nobody answers. */
export async function redeemTunnelLink(redeemUrl: string): Promise<string | null> {
  const answer = await platformFetch(redeemUrl, { method: 'POST', credentials: 'omit', signal: AbortSignal.timeout(15_000) })
  return signedIn.safeParse(await answer.json().catch(() => null)).data?.clientToken ?? null
}
