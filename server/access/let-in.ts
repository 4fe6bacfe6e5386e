import type { Context } from 'hono'
import type { ClientRequest, SignedIn } from '../../src/contract/access'
import { arrivalOf } from '../http/arrival'
import type { AccessControl } from './authority'
import { readSessionCookie, writeSessionCookie } from './session-cookie'

/** What somebody gets who has proved themselves: a new cookie, and a token where they ask for one. */
export async function letIn(
  context: Context, access: AccessControl, port: number, { trustDevice, ...wish }: ClientRequest & { trustDevice: boolean },
): Promise<SignedIn> {
  const { way } = arrivalOf(context.req.raw)
  // No cookies go through the relay.
  if (way !== 'relay') {
    const former = access.signIns.find(readSessionCookie(context.req.raw, port) ?? '', way)
    if (former) await access.signIns.end(({ id }) => id === former.id)
    writeSessionCookie(context, port, await access.signIns.begin(trustDevice))
  }
  return wish.issueClientToken ? { clientToken: await giveToken(access, wish) } : {}
}

export async function giveToken(access: AccessControl, wish: ClientRequest): Promise<string> {
  const { clientLabel, clientKind, deviceName, devicePlatform, dedupeKey } = wish
  const label = clientLabel || deviceName || ''
  const { token } = await access.devices.add({ label, clientKind, deviceName, devicePlatform, dedupeKey, isByPassword: true })
  return token
}
