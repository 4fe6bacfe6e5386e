/*
 * Hands out what follows a successful sign-in. `letIn` first makes a token if one is wished, then,
 * except over the relay, replaces the browser's old sessions with a new one. `giveToken` also
 * stands alone for callers that need no cookie.
 */
import type { Context } from 'hono'
import type { ClientRequest, SignedIn } from '../../src/contract/access'
import { proveToken } from '../../src/lib/token-proof'
import { arrivalOf } from '../http/arrival'
import type { AccessControl } from './authority'
import { hashSecret } from './secrets'
import type { PasskeyOrigin } from './sign-ins'
import { readSessionCookies, writeSessionCookie } from './session-cookie'

/** What somebody gets who has proved themselves: a new cookie with its key, and a token where they ask for one. */
export async function letIn(
  context: Context,
  access: AccessControl,
  port: number,
  { trustDevice, ...wish }: ClientRequest & { trustDevice: boolean },
  origin: PasskeyOrigin = {},
): Promise<SignedIn> {
  const answer = wish.issueClientToken ? await giveToken(access, wish, origin.passkeyId) : {}
  // No cookies go through the relay.
  if (arrivalOf(context.req.raw).way === 'relay') return answer
  // The sign-ins are matched by hash, so the cookies' secrets are hashed first. The old ones end
  // before the new one begins, so the new one can't be caught by this.
  const former = readSessionCookies(context.req.raw, port).map(hashSecret)
  if (former.length > 0) await access.signIns.end(({ hash }) => former.includes(hash))
  const { windowKey, ...cookie } = await access.signIns.begin(trustDevice, origin)
  writeSessionCookie(context, port, cookie)
  return { ...answer, windowKey }
}

export async function giveToken(
  { devices, addDevice }: AccessControl,
  wish: ClientRequest,
  madeBy?: string,
  ended?: AbortSignal,
): Promise<Pick<SignedIn, 'clientToken' | 'proof'>> {
  const { clientLabel, clientKind, deviceName, devicePlatform, dedupeKey, challenge } = wish
  const label = clientLabel || deviceName || ''
  // Must be read before `addDevice`, which puts a new hash in place of the one kept under this
  // key. Without a former hash or a challenge the answer has no proof.
  const formerHash = devices.hashOf(dedupeKey)
  const { token } = await addDevice({ label, clientKind, deviceName, devicePlatform, dedupeKey, isByPassword: true, madeBy }, ended)
  return { clientToken: token, ...(challenge && formerHash && { proof: proveToken(formerHash, challenge) }) }
}
