import { z } from 'zod'

// Calls about the server itself, and how a window shows its authority.

/** What the server's clock says, in ms since 1970. Those of devices say something else. */
export const serverNow = z.number().default(() => Date.now())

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
  /** The same by the code of its text, where there is one. */
  openCodeTrouble: z.looseObject({ code: z.string() }).optional(),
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
  now: serverNow,
})
export type SystemInfo = z.output<typeof systemInfo>

/** GET /auth/session. Status 401 comes with `authenticated` false. `noPassword`: only paired devices are let in. */
export const sessionAuth = z.discriminatedUnion('authenticated', [
  z.object({ authenticated: z.literal(true), disabled: z.literal(true).optional(), scope: z.literal('client').optional() }),
  z.object({
    authenticated: z.literal(false),
    error: z.string(),
    tunnelLocked: z.literal(true).optional(),
    noPassword: z.literal(true).optional(),
  }),
])
export type SessionAuth = z.output<typeof sessionAuth>

/** POST /auth/url-token. `expiresAt` is a time in ms since 1970. */
export const urlToken = z.object({ token: z.string(), expiresAt: z.number() })
export type UrlToken = z.output<typeof urlToken>

// ---- signing in

export const clientKind = z.enum(['desktop-local', 'desktop', 'mobile'])
export type ClientKind = z.output<typeof clientKind>

const name = z.string().trim().max(200)

/** How an application asks for a token of its own while it signs in. */
const clientRequest = z.object({
  issueClientToken: z.boolean().optional(),
  clientLabel: name.optional(),
  clientKind: clientKind.optional(),
  deviceName: name.optional(),
  devicePlatform: name.optional(),
  /** Tells that a device has signed in before: its earlier client ends. */
  dedupeKey: name.optional(),
  /** With the answer the server proves by it that it knows the device's former token (`lib/token-proof.ts`). */
  challenge: z.string().max(100).optional(),
})
export type ClientRequest = z.output<typeof clientRequest>

/** POST /auth/session. Wrong: 401 in the form of `sessionAuth`; too often wrong: 429 in the form of `tooManyTries`. */
export const passwordSignIn = clientRequest.extend({ password: z.string().max(1000), trustDevice: z.boolean().default(false) })
export type PasswordSignIn = z.input<typeof passwordSignIn>

/** `windowKey` belongs to the cookie that comes with the answer, and goes back in the header of `window-header.ts`. */
export const signedIn = z.object({ clientToken: z.string().optional(), proof: z.string().optional(), windowKey: z.string().optional() })
export type SignedIn = z.output<typeof signedIn>

/** `retryAfter` in seconds. */
export const tooManyTries = z.object({ error: z.string(), retryAfter: z.number() })
export type TooManyTries = z.output<typeof tooManyTries>

// POST /auth/sign-out-everywhere: 204. Ends all sessions, the caller's too. Paired devices stay.

// ---- passkeys

/** GET /auth/passkey/status. Only passkeys that this page can use are counted: those made under its own host name. */
export const passkeyStatus = z.object({
  /** An interface password is set. */
  enabled: z.boolean(),
  hasPasskeys: z.boolean(),
  passkeyCount: z.number(),
  /** The host name of the page; null where it can have no passkeys. */
  rpID: z.string().nullable(),
})
export type PasskeyStatus = z.output<typeof passkeyStatus>

/** Times in ms since 1970. */
export const passkey = z.object({
  id: z.string(),
  label: z.string(),
  /** The host name it can be used under. */
  rpID: z.string(),
  createdAt: z.number(),
  lastUsedAt: z.number().optional(),
})
export type Passkey = z.output<typeof passkey>

/** GET /auth/passkey. DELETE /auth/passkey/{id} answers 204. */
export const passkeyList = z.object({ passkeys: z.array(passkey) })

/** POST /auth/passkey/register/start */
export const passkeyLabel = z.object({ label: z.string().trim().max(1000).default('') })

/** The answer of both starts. `optionsJSON` is for the browser, as `PublicKeyCredential` parses it. */
export const passkeyCeremony = z.object({ requestId: z.string(), optionsJSON: z.looseObject({ challenge: z.string() }) })
export type PasskeyCeremony = z.output<typeof passkeyCeremony>

/** What the browser made of the options: `PublicKeyCredential.toJSON()`. */
const credentialAnswer = z.looseObject({ id: z.string().max(2000), response: z.looseObject({}) })

/** POST /auth/passkey/register/finish */
export const passkeyRegistration = z.object({ requestId: z.string(), response: credentialAnswer })
export const passkeyRegistered = z.object({ passkey })

/** POST /auth/passkey/authenticate/finish answers as POST /auth/session. Its start takes no body. */
export const passkeySignIn = clientRequest.extend({
  requestId: z.string(),
  response: credentialAnswer,
  trustDevice: z.boolean().default(false),
})
