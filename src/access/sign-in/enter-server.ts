import type { ClientRequest } from '../../contract/access'
import { translateNow as t } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { randomId } from '../../lib/random-id'
import { readInstallId } from '../../runtime/app-descriptor'
import { isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { getApiBaseUrl, getRelayTunnel, renewClientToken } from '../../runtime/endpoint'
import { runtimeState } from '../../runtime/endpoint-state'
import { type DesktopHost, readDesktopHosts, updateDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { findDoubles, type GivenToken, saveWithDoubles } from '../../runtime/hosts/doubles'
import { findOldest, hostApiUrl, listHostAddresses } from '../../runtime/hosts/host-addresses'
import { resolveCurrentInstance, withLocalInstance, initialLocalOrigin } from '../../runtime/hosts/instances'
import { hostKeeper } from '../../runtime/hosts/host-keeper'
import { connectDirectly } from '../../runtime/hosts/host-routes'
import { thisDevice } from '../../runtime/hosts/this-device'
import { isDesktopShell, isPhoneShell, operatingSystem } from '../../runtime/platform'
import { routeCheck } from '../../runtime/route-check'
import { captureRuntime } from '../../runtime/runtime-guard'
import { type SignInAnswer, signInWithPassword } from '../../runtime/sign-in/password'
import { toast } from '../../ui/toast'

/** A window of a shell shares no cookies with other servers: there it needs a token, and keeps it with the server. */
export const needsToken = () => isPhoneShell() || (isDesktopShell() && !isDesktopLocalRuntime())

/** What to ask for while signing in. */
export function describeClient(): ClientRequest {
  if (!needsToken()) return {}
  const device = thisDevice()
  return {
    issueClientToken: true,
    challenge: randomId(),
    ...device,
    devicePlatform: operatingSystem(),
    dedupeKey: `${device.clientKind}:${readInstallId()}`,
  }
}

/** The password is for the server that asked for it, although somebody may choose another one while it keeps silent. */
export async function enterServer(password: string, trustDevice: boolean): Promise<SignInAnswer> {
  const runtime = captureRuntime()
  await routeCheck()
  if (!runtime.isCurrent()) return { kind: 'unreachable' }
  const byShell = await signInByShell(password, trustDevice)
  if (!byShell && !runtime.isCurrent()) return { kind: 'unreachable' }
  const answer = byShell ?? (await signInWithPassword({ password, trustDevice, ...describeClient() }))
  if (answer.kind === 'signed-in' && runtime.isCurrent()) await keepClientToken(answer)
  return answer
}

/** No browser's rules hold the shell back. Null: it could not say. */
async function signInByShell(password: string, trustDevice: boolean): Promise<SignInAnswer | null> {
  if (!needsToken() || getRelayTunnel()) return null
  const { headers, clientToken } = runtimeState()
  // The former token shows that this device has been let in before: what others guess doesn't lock it out.
  const requestHeaders = { ...headers, ...(clientToken && { Authorization: `Bearer ${clientToken}` }) }
  const request = { url: getApiBaseUrl(), password, trustDevice, requestHeaders }
  const answer = await hostKeeper()
    .signIn(request)
    .catch(() => null)
  if (!isRecord(answer)) return null
  const token = typeof answer.token === 'string' ? answer.token.trim() : ''
  if (token) return { kind: 'signed-in', clientToken: token, ...readProof(answer) }
  if (answer.status === 401) return { kind: 'refused' }
  return answer.status === 429 ? { kind: 'limited', retryAfter: 60 } : null
}

function readProof({ challenge, proof }: Record<string, unknown>): Pick<GivenToken, 'challenge' | 'proof'> {
  return typeof challenge === 'string' && typeof proof === 'string' ? { challenge, proof } : {}
}

/** From now on the window shows this token, and so do later ones. */
export async function keepClientToken(given: GivenToken): Promise<void> {
  const { clientToken } = given
  if (!clientToken || !needsToken()) return
  const runtime = captureRuntime()
  const tellNotKept = () => void toast.info(t('sessionAuth.toast.notKept'))
  const list = await readDesktopHosts().catch(() => null)
  if (!runtime.isCurrent()) return
  if (!list) tellNotKept()
  const hosts = list?.hosts ?? []
  const current = resolveCurrentInstance(withLocalInstance(hosts, initialLocalOrigin()))
  const host = hosts.find(({ id }) => id === current.id)
  const saved =
    host &&
    (await keepWith(host, { ...given, clientToken }, hosts).catch(() => {
      tellNotKept()
      return host
    }))
  if (!runtime.isCurrent()) return
  if (saved && saved.id !== host.id) connectDirectly(saved, getApiBaseUrl())
  else renewClientToken(clientToken)
}

/** Whoever has come to a server that they know, by an address that it hadn't named, goes on with what they have there. */
async function keepWith(
  host: DesktopHost,
  given: GivenToken & { clientToken: string },
  hosts: readonly DesktopHost[],
): Promise<DesktopHost> {
  const { clientToken } = given
  const doubles = findDoubles(host, given, hosts)
  const known = isPhoneShell() && !host.clientToken ? findOldest(doubles.filter((double) => double.clientToken)) : undefined
  if (!known) {
    for (const { id } of [host, ...doubles]) await updateDesktopHost(id, { clientToken })
    return host
  }
  const address = hostApiUrl(host)
  const otherUrls = listHostAddresses(known)
  return saveWithDoubles({ ...known, clientToken, url: address, apiUrl: address, otherUrls }, [
    host,
    ...doubles.filter((double) => double !== known),
  ])
}
