import { z } from 'zod'

// Calls about the server itself, and how a window shows its authority.

const managedProcess = z.object({
  pid: z.number().optional(),
  exitCode: z.number().nullish(),
  signalCode: z.string().nullish(),
  stderrTail: z.string().optional(),
})

const launchDiagnostics = z.object({
  /** ISO time; stays the same until OpenCode is started again. */
  launchedAt: z.string(),
  binary: z.string().optional(),
  sourceBinary: z.string().optional(),
  args: z.array(z.string()).optional(),
  cwd: z.string().optional(),
  wrapperType: z.string().nullish(),
  pathEntryCount: z.number().optional(),
  hasShellEnv: z.boolean().optional(),
  shellEnvKeysCount: z.number().optional(),
})

/** GET /health. Everything below `openCodeRunning` is only for callers with authority. */
export const serverHealth = z.object({
  serverId: z.string(),
  isOpenCodeReady: z.boolean(),
  openCodeRunning: z.boolean(),
  openCodePort: z.number().nullish(),
  openCodeSecureConnection: z.boolean().optional(),
  openCodeAuthSource: z.string().nullish(),
  lastOpenCodeError: z.string().nullish(),
  opencodeViaWsl: z.boolean().optional(),
  opencodeBinaryResolved: z.string().nullish(),
  opencodeBinarySource: z.string().nullish(),
  opencodeLaunchBinary: z.string().nullish(),
  opencodeLaunchWrapperType: z.string().nullish(),
  opencodeLaunchArgs: z.array(z.string()).optional(),
  nodeBinaryResolved: z.string().nullish(),
  bunBinaryResolved: z.string().nullish(),
  lastManagedOpenCodeProcess: managedProcess.optional(),
  lastOpenCodeHealthFailure: z.object({ at: z.string(), class: z.string() }).optional(),
  lastOpenCodeLaunchDiagnostics: launchDiagnostics.optional(),
  lastOpenCodeRestartDiagnostics: z.object({ at: z.string(), busySessionCount: z.number().optional() }).optional(),
})
export type ServerHealth = z.output<typeof serverHealth>

/** GET /api/version */
export const serverVersion = z.object({
  version: z.string(),
  compatibility: z.object({ capabilities: z.array(z.string()) }),
})
export type ServerVersion = z.output<typeof serverVersion>

/** GET /api/system/info */
export const systemInfo = z.object({
  morvalenVersion: z.string(),
  port: z.number(),
  /** Where other devices of the network find the server. */
  addresses: z.array(z.string()).default([]),
  tunnelUrl: z.string().optional(),
})
export type SystemInfo = z.output<typeof systemInfo>

/** GET /api/info: OpenCode's version. */
export const openCodeInfo = z.object({ version: z.string() })
export type OpenCodeInfo = z.output<typeof openCodeInfo>

/** GET /auth/session. Status 401 comes with `authenticated` false. */
export const sessionAuth = z.discriminatedUnion('authenticated', [
  z.object({ authenticated: z.literal(true), disabled: z.literal(true).optional(), scope: z.literal('client').optional() }),
  z.object({ authenticated: z.literal(false), error: z.string(), tunnelLocked: z.literal(true).optional() }),
])
export type SessionAuth = z.output<typeof sessionAuth>

/** POST /auth/url-token. `expiresAt` is a time in ms since 1970. */
export const urlToken = z.object({ token: z.string(), expiresAt: z.number() })
export type UrlToken = z.output<typeof urlToken>
