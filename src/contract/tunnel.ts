import { z } from 'zod'
import { serverNow } from './access'

// Publishing the server on the internet by the program of a tunnel provider. All calls lie below /api/morvalen/tunnel.

export const tunnelMode = z.enum(['quick', 'managed-local', 'managed-remote'])
export type TunnelMode = z.output<typeof tunnelMode>

/** GET /check: whether the programs are on this machine. `available` is that of the chosen provider. */
export const tunnelCheck = z.object({
  available: z.boolean(),
  provider: z.string(),
  providers: z.record(z.string(), z.object({ available: z.boolean() })),
})
export type TunnelCheck = z.output<typeof tunnelCheck>

/** GET /providers */
export const tunnelProviders = z.object({
  providers: z.array(
    z.object({
      provider: z.string(),
      /** The program it needs. */
      dependency: z.string().optional(),
      platform: z.enum(['win32', 'darwin', 'linux']).optional(),
      installCommand: z.string().optional(),
      modes: z.array(tunnelMode),
    }),
  ),
})
export type TunnelProviders = z.output<typeof tunnelProviders>

export const tunnelPreset = z.object({ id: z.string(), name: z.string(), hostname: z.string() })

const tunnelState = z.object({
  url: z.string().optional(),
  /** The link that lets people in. Only callers that come by another way than the tunnel are told. */
  connectUrl: z.string().optional(),
  /** ms since 1970. Missing with `connectUrl` there: as long as the tunnel. */
  bootstrapExpiresAt: z.number().optional(),
  now: serverNow,
  mode: tunnelMode.optional(),
  activeTunnelMode: tunnelMode.optional(),
  /** Where the provider has to send requests on this machine: people enter it in configurations of their own. */
  localPort: z.number(),
  activeSessions: z.array(z.object({ id: z.string(), createdAt: z.number(), expiresAt: z.number() })),
  /** Presets whose token the server holds. */
  managedRemoteTunnelTokenPresetIds: z.array(z.string()),
})
export type TunnelState = z.output<typeof tunnelState>

/** GET /status */
export const tunnelStatus = tunnelState.extend({
  active: z.boolean(),
  /** Why there is none any more, if its program has ended by itself: what that said last. */
  lastWords: z.string().optional(),
  /** The provider that runs. */
  provider: z.string().optional(),
  /** After a restart of the server the tunnel comes back, under the same address or another one. */
  keepsAddress: z.boolean().optional(),
  /** `bootstrapTtlMs` null: links hold as long as the tunnel. */
  ttlConfig: z.object({ bootstrapTtlMs: z.number().nullable(), sessionTtlMs: z.number() }),
  managedRemoteTunnelPresets: z.array(tunnelPreset),
  managedRemoteTunnelHostname: z.string().optional(),
  /** The administrator of the machine has forbidden tunnels. */
  enterpriseMode: z.boolean(),
})
export type TunnelStatus = z.output<typeof tunnelStatus>

/** POST /start */
export const tunnelStart = z.object({
  provider: z.string().max(100),
  mode: tunnelMode,
  managedRemoteTunnelPresetId: z.string().max(200).optional(),
  managedRemoteTunnelPresetName: z.string().max(200).optional(),
  managedRemoteTunnelHostname: z.string().max(300).optional(),
  managedRemoteTunnelToken: z.string().max(5000).optional(),
  configPath: z.string().max(5000).nullish(),
})
export type TunnelStart = z.output<typeof tunnelStart>

/** Failures come with `ok` false and a sentence in `error`. */
export const tunnelStarted = tunnelState.extend({
  ok: z.literal(true),
  url: z.string(),
  connectUrl: z.string(),
  /** The tunnel that ran before has ended, with so many links and sessions. */
  replacedTunnel: z.literal(true).optional(),
  revokedBootstrapCount: z.number().optional(),
  invalidatedSessionCount: z.number().optional(),
})
export type TunnelStarted = z.output<typeof tunnelStarted>

/** POST /link: a new link in place of the former one. Sessions go on, unless the query has `endsSessions=true`. */
export const tunnelLink = z.object({ connectUrl: z.string(), bootstrapExpiresAt: z.number().optional() })
export type TunnelLink = z.output<typeof tunnelLink>

/** POST /stop */
export const tunnelStopped = z.object({ ok: z.boolean() })

/** PUT /tokens/{presetId} keeps the token of a preset, DELETE removes it. */
export const tunnelToken = z.object({ token: z.string().trim().min(1).max(5000) })
export const tunnelTokens = z.object({ managedRemoteTunnelTokenPresetIds: z.array(z.string()) })
