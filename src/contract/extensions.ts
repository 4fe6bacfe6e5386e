import { z } from 'zod'
import { parseUrl } from '../lib/parse-url'

// Extensions: packages of others that add panels, actions, editors and tools. Their pages run in frames that reach nothing by
// themselves. What they may ask the application for, the user has approved by name; docs/extensions.md tells their authors how.

export const extensionManifestName = 'morvalen-extension.json'

/** The document in which the application shows a page of an extension. It has a content policy of its own. */
export const extensionHostPath = '/extension-host.html'
/** In the address of that document: the origins that the page in it may reach, when the application has put that page together itself. */
export const reachedOriginsQuery = 'reaches'

/** Below it lie the files of all packages. The part that follows is the secret of one installation. */
export const extensionFilesPath = '/api/guests/files/'

export const extensionLimits = {
  packageBytes: 64 * 1024 * 1024,
  unpackedBytes: 256 * 1024 * 1024,
  files: 5_000,
  /** Of each page: JSON text in bytes. */
  storedValue: 64 * 1024,
  storedKeys: 1_000,
  storage: 1024 * 1024,
  path: 4_096,
  file: 1024 * 1024,
  /** Of a file that is no text, while a page edits it. */
  fileBytes: 7 * 1024 * 1024,
  entries: 5_000,
  requestPath: 2_048,
  requestBody: 256 * 1024,
  answerBody: 1024 * 1024,
  prompt: 100_000,
  system: 20_000,
} as const

export const capabilities = [
  'sessions',
  'prompt',
  'shells',
  'files',
  'filesystem',
  'model',
  'origins',
  'conversation',
  'network',
  'service',
] as const
export const capability = z.enum(capabilities)
export type Capability = z.infer<typeof capability>

const idForm = 'It consists of lower-case letters, digits and "-", such as "my-tides".'
/** Ids are also keys of records, each of which has a "constructor" already. */
const plainId = z
  .string()
  .max(64)
  .regex(/^(?!constructor$)[a-z][a-z0-9-]*$/, idForm)
export const extensionId = plainId

const pathForm = 'Name a file of the package, such as "pages/panel.html".'
/** Of a file in the package: below it, and written as in an address. */
export const packagePath = z
  .string()
  .max(512)
  .regex(/^[\w@ .+-]+(\/[\w@ .+-]+)*$/, pathForm)
  .refine((path) => !path.split('/').some((name) => /^\.+$/.test(name)), pathForm)

export const extensionName = z.string().trim().min(1).max(80)
export const shortLabel = z.string().trim().min(1).max(80)

/** An address and nothing behind it: it becomes a part of a content policy. */
export const webOrigin = z
  .string()
  .max(300)
  .refine((text) => {
    const url = parseUrl(text)
    return url !== null && /^https?:$/.test(url.protocol) && url.origin === text
  }, 'An origin is written like "https://example.org".')

export const fileEditor = z.object({
  id: plainId,
  /** Shown where people choose with what to open a file. */
  label: shortLabel.optional(),
  entry: packagePath,
  /** Names of files, with "*" for any text. */
  patterns: z
    .array(
      z
        .string()
        .min(1)
        .max(100)
        .regex(/^[^/\\]+$/),
    )
    .min(1)
    .max(50),
  /** Also files that are no text. */
  binary: z.boolean().optional(),
})

export const extensionCommand = z.object({ name: plainId, description: z.string().trim().max(200).optional() })

export const extensionAction = z.object({
  id: plainId,
  label: shortLabel,
  /** "open" shows the panel, "background" asks the page in the background. */
  mode: z.enum(['open', 'background']),
  where: z.enum(['session', 'message']),
  roles: z.array(z.enum(['user', 'assistant'])).optional(),
  payload: z.array(z.enum(['messages'])).optional(),
})

export const extensionTool = z.object({
  name: z
    .string()
    .regex(/^[a-z][a-z0-9_]*$/)
    .max(40),
  title: shortLabel.optional(),
  /** All that the agent learns about it. */
  description: z.string().trim().min(1).max(4_000),
  /** A JSON schema of an object. */
  input: z.looseObject({ type: z.literal('object') }).default({ type: 'object' }),
})

const webPage = z
  .string()
  .max(2_000)
  .refine((text) => /^https?:$/.test(parseUrl(text)?.protocol ?? ''), 'Use an address such as "https://example.org/token".')

/** Where services lead the browser back to after a sign-in. */
export const extensionCallbackPath = '/api/guests/oauth/callback'

/** Of a service. It begins with "/" and can't name another host. */
const servicePath = z
  .string()
  .trim()
  .max(extensionLimits.requestPath)
  .regex(/^\/(?![/\\])[^\s\\]*$/)

export const extensionIntegration = z.object({
  name: extensionName,
  description: z.string().trim().max(300),
  apiOrigin: webOrigin,
  /** "oauth": the user signs in on a page of the service. */
  auth: z.enum(['token', 'oauth']),
  token: z.object({ scheme: z.enum(['bearer', 'basic']).optional(), usernameLabel: shortLabel.optional() }).optional(),
  oauth: z
    .object({
      authorizeUrl: webPage,
      tokenUrl: webPage,
      scopes: z
        .array(z.string().regex(/^[\x21-\x7e]+$/))
        .max(50)
        .optional(),
    })
    .optional(),
  /** What answers only to who is signed in. A token that it refuses is not taken. */
  check: servicePath.optional(),
  settings: z
    .array(z.object({ id: plainId, label: shortLabel }))
    .max(10)
    .optional(),
})

export const panelPlace = z.object({
  dock: z.enum(['left', 'right', 'bottom']).optional(),
  size: z.number().int().min(100).max(2_000).optional(),
})

/** What the user is asked for, with all that makes a right larger or smaller. */
export const extensionAsk = z.object({
  capabilities: z.array(capability),
  /** Absolute folders, or such that begin with "~/". */
  filesystem: z.array(z.string()),
  origins: z.array(z.string()),
  apiOrigin: z.string().nullable(),
  /** Where the user signs in for that, besides. */
  signInOrigins: z.array(z.string()).default([]),
  /** The command line of the service. */
  command: z.array(z.string()),
  /** Where that looks for the sockets of other programs. */
  sockets: z.array(z.string()).default([]),
})
export type ExtensionAsk = z.infer<typeof extensionAsk>

/** A socket that a service needs. `override`: the user has named it. `resolved`: where one was found. */
export const socketBinding = z.object({ id: plainId, override: z.string().nullable(), resolved: z.string().nullable() })
export type SocketBinding = z.infer<typeof socketBinding>

/** An extension as the server lists it. */
export const guest = z.object({
  id: extensionId,
  name: extensionName,
  version: z.string().optional(),
  description: z.string().optional(),
  icon: packagePath.optional(),
  source: z.enum(['git', 'path', 'upload']),
  origin: z.object({ url: z.string() }).optional(),
  /** The folder that it was installed from. */
  path: z.string().optional(),
  /** A newer one lies at its source. */
  update: z.object({ version: z.string() }).optional(),
  /** A newer one is here and asks for more. Until that is approved, this one goes on. */
  waiting: z.object({ version: z.string().optional(), ask: extensionAsk, askKey: z.string() }).optional(),
  enabled: z.boolean(),
  /** The organisation that owns the server's machine forbids extensions. */
  isBlocked: z.boolean().default(false),
  /** Of what it keeps on devices. It outlives updates, and a package from another source has another one. */
  storageId: z.string(),
  /** Changes with each installation: frames of the one before are made anew. */
  filesKey: z.string(),
  ask: extensionAsk,
  /** Names what is asked, so that nobody approves what has changed meanwhile. */
  askKey: z.string(),
  granted: z.array(capability),
  entry: packagePath.optional(),
  panel: panelPlace.optional(),
  backgroundEntry: packagePath.optional(),
  pageEntry: packagePath.optional(),
  attachEntry: packagePath.optional(),
  attach: z.object({ mode: z.enum(['dialog', 'panel']) }).optional(),
  statusEntry: packagePath.optional(),
  statusTitle: shortLabel.optional(),
  statusHeight: z.number().optional(),
  statusDefaultExpanded: z.boolean().optional(),
  statusRequiresProject: z.boolean().optional(),
  fileEditors: z.array(fileEditor),
  commands: z.array(extensionCommand),
  actions: z.array(extensionAction),
  tools: z.array(z.object({ name: z.string(), title: z.string().optional() })),
  integration: extensionIntegration.optional(),
  /** The extension's service shows a screen (guest-surface.ts). */
  surface: z.boolean(),
  /** The extension's service can take the place of the application's browser for agents. */
  providesBrowser: z.boolean(),
  socketBindings: z.array(socketBinding).default([]),
})
export type Guest = z.infer<typeof guest>

/** One that this version can't read, as far as it can. It can be removed. */
export const unreadableGuest = z.object({ id: z.string(), name: z.string().optional(), storageId: z.string() })
export type UnreadableGuest = z.infer<typeof unreadableGuest>

export const guestList = z.object({ guests: z.array(guest), unreadable: z.array(unreadableGuest) })

/** Everything it asks for has been approved, it is switched on, and nobody forbids it. */
export function isGuestActive(one: Guest): boolean {
  return one.enabled && !one.isBlocked && !guestNeedsApproval(one)
}

export function guestNeedsApproval({ ask, granted }: Pick<Guest, 'ask' | 'granted'>): boolean {
  return ask.capabilities.some((asked) => !granted.includes(asked))
}

// ---- installing

/** Why a package was not installed. */
export const installFailures = [
  'invalid-path',
  'invalid-url',
  'not-found',
  'invalid-manifest',
  'already-installed',
  'missing-build',
  'host-too-old',
  'reserved-id',
  'clone-failed',
  'clone-auth-failed',
  'extract-failed',
  'too-large',
  'enterprise-mode',
] as const
export const installFailure = z.object({
  error: z.string(),
  code: z.enum(installFailures),
  /** Why its repository could not be read. */
  reason: z.string().optional(),
  /** The version of Morvalen that it needs. */
  required: z.string().optional(),
  /** The extension that is there already. */
  id: z.string().optional(),
})
export type InstallFailure = z.infer<typeof installFailure>

export const installRequest = z
  .object({ url: z.string().optional(), path: z.string().optional(), replace: z.boolean().optional() })
  .refine(({ url, path }) => (url === undefined) !== (path === undefined))
export type InstallRequest = z.infer<typeof installRequest>

export const enabledRequest = z.object({ enabled: z.boolean() })
/** In full, or below the home folder. Null: it is found by itself. */
export const socketRequest = z.object({
  path: z
    .string()
    .max(500)
    .regex(/^(~?\/|\\\\\.\\pipe\\)[^\0\n]+$/)
    .nullable(),
})
/** `askKey`: of what the user has seen. */
export const approvalRequest = z.object({ granted: z.array(capability), askKey: z.string() })
export const updateList = z.object({ updates: z.array(z.object({ id: z.string(), version: z.string() })) })

// ---- what a running extension asks the server for

const key = z.string().min(1).max(200)
export const storageRequest = z.discriminatedUnion('op', [
  z.object({ op: z.literal('get'), key }),
  z.object({ op: z.literal('keys') }),
  z.object({ op: z.literal('set'), key, value: z.json() }),
  z.object({ op: z.literal('delete'), key }),
])
export type StorageRequest = z.infer<typeof storageRequest>
export const storageAnswer = z.object({
  storage: z.literal(true),
  op: z.enum(['get', 'keys', 'set', 'delete']),
  found: z.boolean().optional(),
  value: z.json().optional(),
  keys: z.array(z.string()).optional(),
})
export type StorageAnswer = z.infer<typeof storageAnswer>

export const generateRequest = z.object({
  prompt: z.string().trim().min(1).max(extensionLimits.prompt),
  system: z.string().trim().min(1).max(extensionLimits.system).optional(),
  /** A wish to the model. */
  maxOutputTokens: z.number().int().positive().max(100_000).optional(),
})
/** With what is chosen in the window: texts go to no other provider unless the user wants that. */
export const preferredGenerateRequest = generateRequest.extend({
  preferredProviderID: z.string().optional(),
  preferredModelID: z.string().optional(),
  restrictToPreferredProvider: z.boolean().optional(),
})
export const generateAnswer = z.object({ text: z.string() })

const filePath = z.string().min(1).max(extensionLimits.path)
export const fileRequest = z.discriminatedUnion('op', [
  z.object({ op: z.literal('read'), path: filePath }),
  z.object({ op: z.literal('write'), path: filePath, content: z.string().max(extensionLimits.file) }),
  z.object({ op: z.literal('list'), path: filePath }),
  z.object({ op: z.literal('stat'), path: filePath }),
])
export type FileRequest = z.infer<typeof fileRequest>
/** Widest first: a plain object would also take those with more fields. */
export const fileAnswer = z.union([
  z.object({ content: z.string() }),
  z.object({ written: z.literal(true) }),
  z.object({ entries: z.array(z.object({ name: z.string(), kind: z.enum(['file', 'directory']) })) }),
  z.object({ kind: z.enum(['file', 'directory']), size: z.number(), mtime: z.number() }),
])
export type FileAnswer = z.infer<typeof fileAnswer>

export const farRequest = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']),
  path: servicePath,
  query: z.record(z.string().min(1).max(128), z.string().max(2_000)).optional(),
  body: z.string().max(extensionLimits.requestBody).optional(),
})
export type FarRequest = z.infer<typeof farRequest>
export const farAnswer = z.object({ status: z.number().int().min(100).max(599), body: z.string() })
export type FarAnswer = z.infer<typeof farAnswer>

export const serviceStatus = z.object({ status: z.enum(['stopped', 'starting', 'running', 'failed']) })

/** What a frame is told when something can't be done. */
export const extensionErrors = [
  'HOST_REJECTED',
  'NOT_GRANTED',
  'NOT_FOUND',
  'NO_SESSION',
  'NO_DIRECTORY',
  'SESSION_BUSY',
  'DISABLED',
  'UNSUPPORTED',
  'DISCONNECTED',
  'NO_SERVICE',
  'HOST_UNAVAILABLE',
] as const
export type ExtensionErrorCode = (typeof extensionErrors)[number]

// ---- an account that an extension works with

export const guestIntegrationStatus = z.object({
  connection: z.object({ connected: z.boolean(), account: z.string() }),
  settings: z.record(z.string(), z.string()),
  /** The user has registered Morvalen at the service, which sign-ins on its page need. */
  hasClient: z.boolean(),
})
export type GuestIntegrationStatus = z.infer<typeof guestIntegrationStatus>
export const integrationToken = z.object({
  token: z.string().trim().min(1).max(10_000),
  username: z.string().trim().min(1).max(300).optional(),
})
/** What is left out stays as it was saved. */
export const integrationClient = z.object({
  clientId: z.string().trim().min(1).max(2_000).optional(),
  clientSecret: z.string().trim().max(10_000).optional(),
})
export const integrationSignIn = z.object({ flowId: z.string(), url: z.string() })
export const integrationSettings = z.object({ settings: z.record(z.string(), z.string().max(2_000)) })
