/*
 * Finds out whether the expected server answers at an address and whether it lets this client in,
 * and signs in with a password. `probeServer` times `findStatus`, which asks `/health` first and
 * goes on to the session only when the server's id fits. Both requests go through `ask`, which
 * sets their time limit.
 */
import { windowHeader } from '../../../contract/window-header'
import { isRecord } from '../../../lib/is-record'
import { platformFetch } from '../../../runtime/platform-fetch'
import { joinServerPath } from '../../../runtime/server-address'

type ProbeStatus = 'ok' | 'auth' | 'update-recommended' | 'incompatible' | 'wrong-service' | 'unreachable'

export type Probed = { url: string; clientToken?: string; requestHeaders?: Record<string, string>; expectedServerId?: string }

/**
 * Milliseconds for each request; a probe makes up to two, so it may take about ten seconds.
 */
const patience = 5_000

/** Looks who is there before any secret is sent. */
export async function probeServer(server: Probed): Promise<{ status: ProbeStatus; latencyMs: number }> {
  const start = performance.now()
  // A refused connection or a timeout ends here as a status, so callers need not catch it. The
  // latency is then 0.
  const status = await findStatus(server).catch(() => 'unreachable' as const)
  return { status, latencyMs: status === 'unreachable' ? 0 : performance.now() - start }
}

async function findStatus({ url, clientToken, requestHeaders, expectedServerId }: Probed): Promise<ProbeStatus> {
  const health = await ask(url, '/health')
  // A body that is not JSON becomes null and so counts as another service, not as an unreachable
  // one.
  const answer: unknown = await health.json().catch(() => null)
  if (!health.ok || !isRecord(answer) || typeof answer.serverId !== 'string') return 'wrong-service'
  // Without an expected id, any server that names one will do.
  if (expectedServerId && answer.serverId !== expectedServerId) return 'wrong-service'
  // The token and the extra headers go out from here on; the request above carries neither.
  const session = await ask(url, '/auth/session', {
    ...requestHeaders,
    [windowHeader]: '1',
    ...(clientToken && { authorization: `Bearer ${clientToken}` }),
  })
  if (session.status === 401 || session.status === 403) return 'auth'
  // Any other refusal counts as unreachable: a 500 here gives that status, although `/health` had
  // answered.
  return session.ok ? 'ok' : 'unreachable'
}

function ask(url: string, path: string, headers: Record<string, string> = {}): Promise<Response> {
  // The shell has no cookies of the page.
  return platformFetch(joinServerPath(url, path), { headers, credentials: 'omit', signal: AbortSignal.timeout(patience) })
}

export async function signInWithPassword({
  url,
  password,
  trustDevice,
  requestHeaders,
}: {
  url: string
  password: string
  trustDevice: boolean
  requestHeaders: Record<string, string>
}): Promise<{ token?: string; status: number }> {
  const answer = await platformFetch(joinServerPath(url, '/auth/session'), {
    method: 'POST',
    credentials: 'omit',
    headers: { ...requestHeaders, [windowHeader]: '1', 'content-type': 'application/json' },
    body: JSON.stringify({ password, trustDevice, issueClientToken: true, clientLabel: 'Morvalen Desktop', clientKind: 'desktop' }),
  })
  // A refused sign-in does not throw: the answer then holds the status without a token, such as `{
  // status: 401 }`.
  const { clientToken: token } = answer.ok ? ((await answer.json()) as { clientToken?: string }) : {}
  return { ...(token && { token }), status: answer.status }
}
