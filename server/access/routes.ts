/*
 * Puts the rooms of this folder together in two groups, and adds the calls about the server
 * itself. `entranceRoom` holds what works without being signed in, `accessRoom` the rest. The
 * second also sets up the guard against tunnel guests and passes news of damaged files on as
 * notices. Health is the one answer here that depends on who asks: strangers get a short form of
 * it.
 */
import type { z } from 'zod'
import type { ServerHealth, ServerVersion, SystemInfo } from '../../src/contract/access'
import type { DamagedFile, damagedFilesSchema } from '../../src/contract/damaged-files'
import type { Room, Services } from '../services'
import { damagedFiles, damageListeners } from '../storage/json-file'
import { devicesRoom, pairingRoom, redeemRoom } from './device-routes'
import { listNetworkAddresses } from './network-addresses'
import { passkeySignInRoom, passkeysRoom } from './passkey-routes'
import { refuseGuests } from './refuse-guests'
import { signedInRoom, signInRoom } from './sign-in-routes'

/** Abilities that applications ask for before they rely on them. */
const capabilities = ['message-part-shells', 'message-queue']

/** What decides who gets in, in the rooms that follow too. Guests may stop the tunnel. */
const entranceCalls = [
  '/auth/sign-out-everywhere',
  '/auth/passkey/*',
  '/api/client-auth/*',
  '/api/morvalen/relay/*',
  ...['start', 'link', 'tokens/*'].map((call) => `/api/morvalen/tunnel/${call}`),
]

const fresh = { 'cache-control': 'no-store' }

/** Calls that need no authority: whether the server lives, and all ways to get in. */
export const entranceRoom: Room<'authority'> = (routes, services) => {
  const { http } = routes
  for (const enter of [signInRoom, passkeySignInRoom, redeemRoom]) enter(routes, services)

  http.get('/health', async (context) => {
    // Nobody is turned away here. An unknown caller gets 200 as well, only with fewer fields, and
    // a token in the URL doesn't count as being known.
    const caller = await services.authority.identify(context.req.raw, { allowUrlToken: false })
    return context.json(describeHealth(services, caller !== null), 200, fresh)
  })
}

export const accessRoom: Room<'authority'> = (routes, services) => {
  const { http } = routes
  const { environment, tunnel } = services
  // Hono runs handlers in the order they were registered, so this has to stand before the rooms
  // below, or their handlers would answer first. Reading is not among the methods, so a guest's
  // GET on the same paths passes.
  http.on(['POST', 'PUT', 'PATCH', 'DELETE'], entranceCalls, ({ req }, next) => {
    refuseGuests(req.raw)
    return next()
  })
  for (const enter of [signedInRoom, passkeysRoom, devicesRoom, pairingRoom]) enter(routes, services)

  http.get('/api/version', (context) =>
    context.json<ServerVersion>({ version: environment.version, compatibility: { capabilities } }, 200, fresh),
  )

  // Without a tunnel `tunnelUrl` is undefined, and JSON then leaves the field out altogether.
  http.get('/api/system/info', (context) =>
    context.json<SystemInfo>(
      {
        morvalenVersion: environment.version,
        port: environment.port,
        addresses: listNetworkAddresses(environment.host, environment.port),
        tunnelUrl: tunnel.address() ?? undefined,
        now: Date.now(),
      },
      200,
      fresh,
    ),
  )

  // Kept in a constant because removing it needs the very same function. The listeners belong to
  // the storage module and not to these services, so without the removal a closed server would
  // still be told of damage.
  const tellOfDamage = (damage: DamagedFile) => services.notices.publish('morvalen:file-damaged', damage)
  damageListeners.add(tellOfDamage)
  services.onClose(() => damageListeners.delete(tellOfDamage))
  http.get('/api/system/damaged-files', (context) => {
    return context.json<z.output<typeof damagedFilesSchema>>({ damagedFiles }, 200, fresh)
  })
}

/**
 * `history` is spread last, so its fields win over the defaults above it: a null there stands only
 * while `history` has no field of that name. The source of the program is named only if a program
 * is known; it is the one of `fixedProgram`, or else `settings`.
 */
function describeHealth({ environment, openCode, serverId }: Services, isAuthorised: boolean): ServerHealth {
  const { ready, running, port, lastError, silentAddress, history } = openCode.state()
  const health = { serverId, isOpenCodeReady: ready, openCodeRunning: running }
  // Anybody may ask for health, so ports, errors and program paths have to stay below this line.
  if (!isAuthorised) return health
  return {
    ...health,
    openCodePort: port,
    openCodeSecureConnection: environment.openCodeUrl?.startsWith('https:') ?? false,
    openCodeAuthSource: environment.openCodeCredentials ? 'environment' : null,
    lastOpenCodeError: lastError,
    ...(silentAddress && { openCodeTrouble: { code: 'opencode-silent', address: silentAddress } }),
    opencodeViaWsl: false,
    // An agent that was not started from a program of the person's own has no program to name.
    opencodeBinaryResolved: history?.lastOpenCodeLaunchDiagnostics?.binary ?? null,
    opencodeBinarySource: history?.lastOpenCodeLaunchDiagnostics?.binary ? (environment.fixedProgram?.source ?? 'settings') : null,
    opencodeLaunchBinary: null,
    opencodeLaunchWrapperType: null,
    nodeBinaryResolved: null,
    bunBinaryResolved: null,
    ...history,
  }
}
