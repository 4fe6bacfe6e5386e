/*
 * Answers commands about servers from the saved host config and from named values in the host
 * state. `command` checks the arguments first, so a handler sees only input that fits its fields.
 * Probing and signing in are handed to `probe`, and new windows to `openHostWindow` along with the
 * endpoint they are to use.
 */
import { z } from 'zod'
import { readHostState, writeHostState } from '../test-controls'
import { endClientModeAtHome, isClientMode } from './client-mode'
import { command, type Commands, headersSchema } from './command'
import { probeServer, signInWithPassword } from './probe'
import { addressOfHost, hostConfigFields, readHostConfig, writeHostConfig } from './saved-hosts'
import { openHostWindow } from './windows'

/** Servers: saving, looking at and signing in to them, and windows that work with them. */
export const hostCommands: Commands = {
  desktop_hosts_get: command({}, () => ({ ...readHostConfig(), ...(!isClientMode() && { localOrigin: location.origin }) })),
  desktop_hosts_set: command({ ...hostConfigFields, localClientToken: z.string().optional() }, ({ localClientToken, ...config }) => {
    // The rest pattern has split off the local token, so it isn't written into the host config.
    writeHostConfig(config)
    // A token left out means no change; an empty string still replaces the stored one.
    if (localClientToken !== undefined) writeHostState('localClientToken', localClientToken)
    return null
  }),
  desktop_host_probe: command(
    { url: z.url(), clientToken: z.string().optional(), requestHeaders: headersSchema.optional(), expectedServerId: z.string().optional() },
    probeServer,
  ),
  desktop_remote_password_login: command(
    { url: z.url(), password: z.string(), trustDevice: z.boolean(), requestHeaders: headersSchema },
    signInWithPassword,
  ),
  desktop_get_local_client_token: command({}, () => ({ token: readHostState<string>('localClientToken') })),
  // The page itself takes the window back.
  desktop_return_to_local: command({}, () => ({ returned: false })),

  desktop_open_host_window: command({ hostId: z.string() }, ({ hostId }) => {
    // Looked up at each call, as the list may have changed since the page read it.
    const host = readHostConfig().hosts.find(({ id }) => id === hostId)
    if (!host) throw new Error('This server is not saved any more')
    const { clientToken, requestHeaders } = host
    // A host with a relay gets this page's own origin and no request headers; a direct one gets
    // its saved address and headers. The token and the host id are added in both cases.
    const way = host.relay ? { apiBaseUrl: location.origin } : { apiBaseUrl: addressOfHost(host), requestHeaders }
    openHostWindow('/', { ...way, clientToken, relayHostId: hostId })
    return null
  }),
  desktop_open_url_window: command(
    { url: z.url(), clientToken: z.string().optional(), requestHeaders: headersSchema.optional() },
    ({ url, ...access }) => {
      // Keeps scheme, host and port alone: an address that ends in `:8443/app?x=1` is cut after
      // `8443`.
      openHostWindow('/', { apiBaseUrl: new URL(url).origin, ...access })
      return null
    },
  ),
  // No other window is known here.
  desktop_open_session_in_runtime: command({ runtimeKey: z.string(), sessionId: z.string() }, () => ({ opened: false })),
  desktop_take_open_requests: command({}, () => ({ requests: takeState('openRequests') })),
  desktop_take_host_actions: command({}, () => ({ actions: takeState('hostActions') })),
  desktop_restart_to_default_host: command({}, async () => {
    // Awaited because it may send a settings request, which leaving the page could cut off.
    await endClientModeAtHome()
    location.assign('/?host=desktop')
    return { started: true }
  }),
  // A forwarded port leads to the same machine here.
  desktop_dev_tunnel_open: command(
    {
      baseUrl: z.string(),
      port: z.int().positive(),
      spaceId: z.string().nullable(),
      relay: z.looseObject({}).nullable(),
      targetKey: z.string(),
      clientToken: z.string().nullish(),
      requestHeaders: headersSchema.nullish(),
    },
    ({ port }) => ({ localPort: port }),
  ),
}

/** What waits for the window is handed out once. Tests put it into the storage before they open the page. */
function takeState(name: string): unknown[] {
  // Reading and clearing follow each other with no `await` between them, so two calls can't be
  // given the same items. With nothing stored the result is an empty list, not null.
  const waiting = readHostState<unknown[]>(name) ?? []
  writeHostState(name, null)
  return waiting
}
