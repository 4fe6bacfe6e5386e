/*
 * Puts the tunnel on the HTTP server in two rooms. The one for guests trades a link's token for a
 * session, and only for requests that came through the tunnel. The other starts, stops and
 * describes the tunnel, renews its link and changes tokens. What is running is held by the tunnel
 * service and who is signed in by the authority; describeState puts both together anew for each
 * answer that needs them, depending on who asks.
 */
import { z } from 'zod'
import type { SignedIn } from '../../src/contract/access'
import {
  type TunnelCheck,
  type TunnelLink,
  type TunnelProviders,
  tunnelStart,
  type TunnelStarted,
  type TunnelState,
  type TunnelStatus,
  tunnelToken,
} from '../../src/contract/tunnel'
import type { Caller } from '../access/caller'
import { writeSessionCookie } from '../access/session-cookie'
import { answerJson } from '../http/answer-json'
import { arrivalOf, callerOf } from '../http/arrival'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room, ServicesWith } from '../services'
import { providers } from './providers'

const path = '/api/morvalen/tunnel'
/**
 * Any other system counts as Linux, so that there is an install command to show in every case.
 */
const platform = z.enum(['win32', 'darwin', 'linux']).catch('linux').parse(process.platform)

/** The link that lets people in. Messengers open it too, to preview it, so it can be used more than once. */
export const tunnelGuestsRoom: Room<'tunnel'> = ({ http }, services) => {
  const { tunnel } = services
  const isVoid = 'This link is not valid any more. Ask whoever sent it for a new one.'

  http.get('/auth/tunnel', async (context) => {
    // For a request that came any other way this address does not exist.
    if (arrivalOf(context.req.raw).way !== 'tunnel') return context.notFound()
    const guest = await tunnel.admit(context.req.query('token') ?? '')
    if (!guest) return context.text(isVoid, 410)
    writeSessionCookie(context, services.environment.port, guest)
    // The answer sets a session cookie, so no cache may keep it. The address contains the token,
    // so it must not be passed on as the referrer either.
    context.header('cache-control', 'no-store')
    context.header('referrer-policy', 'no-referrer')
    // A 303 has the browser go on to "/" with a GET, which also takes the token out of the address
    // shown.
    return context.redirect('/', 303)
  })

  // For a window that works with several servers, and has no cookies of them.
  http.post('/auth/tunnel', async ({ req }) => {
    if (arrivalOf(req.raw).way !== 'tunnel') throw new HttpFailure(404, isVoid)
    const guest = await tunnel.admit(req.query('token') ?? '')
    if (!guest) throw new HttpFailure(410, isVoid)
    // The value that the route above writes into a cookie goes into the body here, and the caller
    // has to keep it.
    return answerJson({ clientToken: guest.cookie } satisfies SignedIn)
  })
}

export const tunnelRoom: Room<'tunnel' | 'authority'> = ({ http }, services) => {
  const { tunnel } = services
  // Not awaited, so the routes below are registered without waiting for the tunnel.
  void tunnel.resume()

  http.get(`${path}/check`, () => {
    // Each known provider is looked up, while `available` in the answer is about the one that is
    // set.
    const found = Object.fromEntries([...providers.keys()].map((name) => [name, { available: tunnel.isAvailable(name) }]))
    const provider = tunnel.setting('tunnelProvider')
    return answerJson({ available: tunnel.isAvailable(provider), provider, providers: found } satisfies TunnelCheck)
  })

  http.get(`${path}/providers`, () => {
    const modes: TunnelProviders['providers'][number]['modes'] = ['quick', 'managed-local', 'managed-remote']
    return answerJson({
      providers: [...providers].map(([provider, { program, installCommands }]) => ({
        provider,
        dependency: program,
        platform,
        installCommand: installCommands[platform],
        modes,
      })),
    } satisfies TunnelProviders)
  })

  http.get(`${path}/status`, ({ req }) => answerJson(describeStatus(services, callerOf(req.raw))))

  http.post(`${path}/start`, async ({ req }) => {
    const wish = await readBody(req.raw, tunnelStart)
    return withOutcome(async () => {
      const former = await tunnel.start(wish)
      // The state is read afresh after the start. If the tunnel has ended by then, there is no
      // address in it and the call fails, although the start itself went through.
      const { url, connectUrl, ...state } = describeState(services, callerOf(req.raw))
      if (!url || !connectUrl) throw new HttpFailure(502, 'The tunnel has ended again.', { code: 'tunnel-ended' })
      // Without a former tunnel this is not an object with counts, and spreading it below adds
      // nothing.
      const replaced = former && {
        replacedTunnel: true as const,
        revokedBootstrapCount: former.links,
        invalidatedSessionCount: former.guests,
      }
      return { ok: true, url, connectUrl, ...state, ...replaced } satisfies TunnelStarted
    })
  })

  http.post(`${path}/link`, async ({ req }) => {
    tunnel.renewLink()
    // Only the exact value "true" ends sessions, and then just those of guests; other sign-ins
    // stay.
    if (req.query('endsSessions') === 'true') await services.authority.signIns.end(({ isGuest }) => isGuest)
    // When no tunnel runs there is no link to show, and the answer has an empty string in its
    // place.
    const { connectUrl = '', bootstrapExpiresAt } = describeState(services, callerOf(req.raw))
    return answerJson({ connectUrl, bootstrapExpiresAt } satisfies TunnelLink)
  })

  http.post(`${path}/stop`, () =>
    withOutcome(async () => {
      await tunnel.stop()
      return { ok: true }
    }),
  )

  // Changing and deleting both answer with the ids alone; a token that was sent in is not sent
  // back.
  const tokens = () => answerJson({ managedRemoteTunnelTokenPresetIds: tunnel.tokenPresetIds })
  http.put(`${path}/tokens/:id`, async ({ req }) => {
    await tunnel.changeToken(req.param('id'), (await readBody(req.raw, tunnelToken)).token)
    return tokens()
  })
  http.delete(`${path}/tokens/:id`, async ({ req }) => {
    // Deleting takes the same way as changing, with null in place of a token.
    await tunnel.changeToken(req.param('id'), null)
    return tokens()
  })
}

/** Failures of these calls say `ok: false` besides their sentence. */
async function withOutcome(run: () => Promise<object>): Promise<Response> {
  try {
    return answerJson(await run())
  } catch (error) {
    // `ok` stands after the other fields, so none of them can replace it. Status, sentence and
    // fields such as the code "tunnel-ended" are kept, and errors of other kinds go on as they
    // are.
    if (error instanceof HttpFailure) throw new HttpFailure(error.status, error.message, { ...error.fields, ok: false })
    throw error
  }
}

function describeState(services: ServicesWith<'tunnel' | 'authority'>, { kind, way }: Caller): TunnelState {
  const { tunnel } = services
  const { running } = tunnel
  const { signIns } = services.authority
  const state = {
    now: Date.now(),
    localPort: tunnel.localPort,
    activeSessions: signIns.guests().map(({ id, createdAt, expiresAt }) => ({ id, createdAt, expiresAt })),
    managedRemoteTunnelTokenPresetIds: tunnel.tokenPresetIds,
  }
  // Without a tunnel the caller gets this part only, so a missing `url` is the sign that none is
  // running.
  if (!running) return state
  const { address, mode, link } = running
  // A session that came in through the tunnel learns the address but not the link, whose token
  // would let it bring in others.
  const isGuest = kind === 'session' && way === 'tunnel'
  // Keys that do not apply are left out, not set to null: a link that does not expire has no
  // `bootstrapExpiresAt`.
  return {
    ...state,
    url: address,
    mode,
    activeTunnelMode: mode,
    ...(!isGuest && { connectUrl: `${address}/auth/tunnel?token=${link.token}` }),
    ...(link.expiresAt !== null && { bootstrapExpiresAt: link.expiresAt }),
  }
}

function describeStatus(services: ServicesWith<'tunnel' | 'authority'>, caller: Caller): TunnelStatus {
  const { tunnel } = services
  const { running } = tunnel
  // The order counts: `mode` from describeState replaces the setting above it. With
  // "managed-remote" set and a quick tunnel running the answer says "quick"; with none running the
  // setting shows through. `lastWords` is given only when nothing runs, and `keepsAddress` is
  // false for a quick tunnel.
  return {
    mode: tunnel.setting('tunnelMode'),
    ...describeState(services, caller),
    active: running !== null,
    lastWords: running ? undefined : tunnel.lastWords,
    ...(running && { provider: running.provider, keepsAddress: running.mode !== 'quick' }),
    ttlConfig: { bootstrapTtlMs: tunnel.setting('tunnelBootstrapTtlMs'), sessionTtlMs: tunnel.setting('tunnelSessionTtlMs') },
    managedRemoteTunnelPresets: tunnel.setting('managedRemoteTunnelPresets') ?? [],
    enterpriseMode: tunnel.isForbidden,
  }
}
