import { z } from 'zod'
import { askedStateSchema } from './asked-state'

// Isolated spaces: containers in which the chats of a project work apart from this machine. Failures of these calls have the form
// of `spaceError`.

export const spaceFailure = z.object({ code: z.string(), message: z.string() })
export type SpaceFailure = z.output<typeof spaceFailure>
export const spaceError = spaceFailure.extend({ details: z.record(z.string(), z.unknown()).optional() })

/** A name on the internet: not an address, and not a whole top-level domain such as "com". */
export const allowlistDomain = z.string().regex(/^(?=.{4,253}$)([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z]([a-z0-9-]{0,61}[a-z0-9])$/)

/** "allowlist": only these domains and what lies below them. "open": the whole internet. The network behind the server: never. */
export const spaceNetwork = z.object({ mode: z.enum(['open', 'allowlist']), domains: z.array(allowlistDomain) })
export type SpaceNetwork = z.output<typeof spaceNetwork>

const spaceSetup = z.object({
  state: z.enum(['queued', 'running', 'done', 'interrupted', 'failed']),
  /** From 0. */
  index: z.number(),
  total: z.number(),
  command: z.string(),
  timedOut: z.boolean(),
})
export type SpaceSetup = z.output<typeof spaceSetup>

/**
 * A provider that this space may ask. `id`: its kind and provider. "custom": a service of the user's own, at the address that they have
 * seen. Its key comes from OpenCode's configuration ("config"), or it needs none.
 */
export const spaceGrant = z.object({
  id: z.string(),
  kind: z.enum(['model', 'custom']),
  provider: z.string(),
  source: z.object({ kind: z.enum(['env', 'typed', 'config', 'none']), name: z.string().optional() }),
  address: z.string().optional(),
})
export type SpaceGrant = z.output<typeof spaceGrant>

/**
 * A key for the programs in a space: from a variable of the server's own environment, or typed. A typed one is never kept, and has to
 * be given again after each start of the space.
 */
const provider = z.string().regex(/^[\w.-]{1,100}$/)
const typedKey = z.object({ kind: z.literal('typed'), value: z.string().min(1) })
const keyRequest = z.object({
  provider,
  kind: z.literal('model'),
  /** The variable in which the space's programs look for the key. */
  variable: z.string().regex(/^[A-Z][A-Z0-9_]{2,99}$/),
  source: z.discriminatedUnion('kind', [z.object({ kind: z.literal('env'), name: z.string().min(1) }), typedKey]),
})
const customRequest = z.object({
  provider,
  kind: z.literal('custom'),
  address: z.string(),
  source: z.discriminatedUnion('kind', [z.object({ kind: z.literal('config') }), z.object({ kind: z.literal('none') }), typedKey]),
})
export const grantRequest = z.discriminatedUnion('kind', [keyRequest, customRequest])
export type GrantRequest = z.output<typeof grantRequest>

/** GET /api/spaces/custom-providers?projectDirectory=…: services with an address of their own in OpenCode's configuration. */
export const customSpaceProvider = z.object({
  id: z.string(),
  name: z.string(),
  /** Where it is asked, and whoever answers there gets the key. */
  address: z.string(),
  /** The project's files name the address, and not the user alone. */
  isOfProject: z.boolean(),
  /** The variable of the server in which its key is looked for. */
  variable: z.string().nullable(),
  /** The server can hand over its key. */
  hasKey: z.boolean(),
  /** It runs on the server's own machine. */
  loopback: z.boolean(),
  /** It takes something that no space has. */
  blocked: z.literal('unsupported').nullable(),
})
export type CustomSpaceProvider = z.output<typeof customSpaceProvider>

export const spaceEntry = z.object({
  id: z.string(),
  name: z.string(),
  /** "missing": its container has gone without the server. */
  state: z.enum(['preparing', 'running', 'exited', 'failed', 'unreachable', 'missing']),
  step: z.enum(['image', 'create', 'copy', 'start', 'ready', 'failed']).nullable(),
  /** Nothing in the space reaches the internet any more. */
  damage: z.literal('gatekeeper_gone').nullable(),
  failure: spaceFailure.nullable(),
  /** Null: no longer registered. */
  projectDirectory: z.string().nullable(),
  projectFolder: z.object({ path: z.string().nullable(), found: z.boolean().nullable() }),
  /** Where its chats work: `/spaces/<id>`, or the project's place below it. */
  directory: z.string(),
  placeId: z.string(),
  /** The other machine that it runs on. */
  machine: z.string().nullable(),
  network: spaceNetwork.nullable(),
  /** Domains that programs there have asked for in vain, as long as the user has said nothing to them. */
  wantedDomains: z.array(z.string()),
  grants: z.array(spaceGrant),
  /** Ids of the grants that have to be given again. */
  needsAccess: z.array(z.string()),
  accessFailures: z.array(spaceFailure.extend({ provider: z.string() })),
  access: z.enum(['known', 'unknown']),
  setup: spaceSetup.nullable(),
  /** Something was changed there that the project doesn't have. */
  applicable: z.boolean(),
  /**
   * Changes did not get into the project as a whole. "undone": the server ended meanwhile, the project's files are as they were before,
   * and the user hasn't been told yet. "partly": some of them are new, and could not be put back.
   */
  interruption: z.enum(['undone', 'partly']).nullable(),
})
export type SpaceEntry = z.output<typeof spaceEntry>

/** GET /api/spaces: all of them, the oldest first. */
export const spaceList = z.array(spaceEntry)

/** GET /api/spaces/owners: whose the chats of each space are. It answers also while spaces are switched off, as their chats can still be read. */
export const spaceOwners = z.array(z.object({ id: z.string(), name: z.string(), projectDirectory: z.string(), directory: z.string() }))
export type SpaceOwners = z.output<typeof spaceOwners>

/** POST /api/spaces. Answers the new entry at once, and prepares the space then. */
export const newSpace = z.object({
  /** Made by the page. A request that comes once more with the same one, because its answer was lost, makes no second space. */
  requestId: z.string().max(100).optional(),
  projectDirectory: z.string().min(1),
  placeId: z.string(),
  name: z.string().trim().min(1).max(200),
  /** "clean": the last commit. "uncommitted": also what has changed since. Ignored files never travel. */
  start: z.enum(['clean', 'uncommitted']),
  network: spaceNetwork,
  setupCommands: z.array(z.string().min(1)),
  grants: z.array(grantRequest),
})
export type NewSpace = z.input<typeof newSpace>

/** GET /api/spaces/{id}/setup. `output`: what the command that ran last has printed, its end if that was much. */
export const setupOutput = z.object({
  setup: spaceSetup
    .extend({ exitCode: z.number().nullable(), startedAt: z.string().nullable(), finishedAt: z.string().nullable() })
    .nullable(),
  output: z.string().nullable(),
})
export type SetupOutput = z.output<typeof setupOutput>

/** GET /api/spaces/{id}/network-journal: what was refused. Times are ISO texts. */
export const networkJournal = z.object({
  records: z.array(z.object({ host: z.string(), port: z.number(), decision: z.string(), at: z.string() })),
  since: z.string(),
  dropped: z.number(),
})
export type NetworkJournal = z.output<typeof networkJournal>

const paths = z.object({ count: z.number(), /** The first 50. */ paths: z.array(z.string()) })
export type SpacePaths = z.output<typeof paths>

/**
 * GET /api/spaces/{id}/homes: the open projects that the space may come from, by their folders. PUT with `projectDirectory` says which one
 * it is, after the folder that it came from was renamed.
 */
export const spaceHomes = z.array(z.string())
export type SpaceHomes = z.output<typeof spaceHomes>

/** GET /api/spaces/{id}/apply */
export const applyPreview = z.object({
  /** "closed": the project has changed where the space has, so only a branch can take its changes. */
  changesRoute: z.enum(['open', 'closed']),
  changedPaths: z.number(),
  changedBytes: z.number(),
  /** When its changes were last written into the project, and can still be taken back. */
  lastApplied: z.string().nullable(),
  /** Only a part of that was written, as the server ended or the disk was full. It has to be taken back first. */
  isInterrupted: z.boolean(),
  newPaths: z.number().nullable(),
  newPathsUndecided: z.boolean(),
  /** Plugins of OpenCode, hooks of git and the like. */
  startedByItself: paths,
  /** Links to places outside the project. */
  outerLinks: paths,
  nestedRepositories: paths,
  /** Branches, tags and stashes of the space with work that is not in its files now. They stay behind. */
  otherWork: paths,
  /** Something was committed there. The project gets the files, and none of these commits. */
  hasCommits: z.boolean(),
  unmerged: paths,
  /** Where the project has changed meanwhile. */
  changedMeanwhile: paths,
  /** The repository names a program that changes these when git stores them. It is not started, so only a branch can take them. */
  filtered: paths,
  /** To be sent along with the request, which is refused when the space has changed since. */
  state: z.string(),
})
export type ApplyPreview = z.output<typeof applyPreview>

/** POST /api/spaces/{id}/apply */
export const applyRequest = z.discriminatedUnion('as', [
  z.object({ as: z.literal('branch'), branch: z.string(), removeAfterwards: z.boolean(), state: askedStateSchema }),
  z.object({ as: z.literal('changes'), removeAfterwards: z.boolean(), state: askedStateSchema }),
])
export type ApplyRequest = z.output<typeof applyRequest>

/** DELETE /api/spaces/{id}/interruption: the user knows that the project's files are as they were. */

/** GET /api/spaces/{id}/changes: what would be lost with the space. Null: nobody can tell. */
export const spaceLoss = z.object({
  hasChanges: z.boolean().nullable(),
  isAtWork: z.boolean(),
  /** Branches and the like with work that neither its files nor a remote have. */
  otherWork: z.array(z.string()),
  /** Messages that wait. */
  queued: z.number(),
  /** To be sent along when the space is deleted. */
  state: z.string().nullable(),
})
export type SpaceLoss = z.output<typeof spaceLoss>

/** DELETE /api/spaces/{id} */
export const spaceRemovalRequest = z.object({ deleteUnsavedChats: z.boolean().default(false), state: askedStateSchema })
export type SpaceRemovalRequest = z.input<typeof spaceRemovalRequest>

/** `archived`: chats that can still be read. */
export const spaceRemoval = z.object({ chats: z.object({ archived: z.number() }), failures: z.array(spaceFailure) })
export type SpaceRemoval = z.output<typeof spaceRemoval>

export const applyOutcome = z.object({
  applied: z.object({
    status: z.enum(['applied', 'nothing_to_apply']),
    branch: z.string().optional(),
    appliedPaths: z.number().optional(),
  }),
  removal: spaceRemoval.optional(),
  /** The space stays, because its chats would be lost. */
  kept: z.object({ tooLarge: z.array(z.string()), failed: z.number() }).optional(),
})
export type ApplyOutcome = z.output<typeof applyOutcome>

/** GET and PUT /api/spaces/status */
export const spacesStatus = z.object({ enabled: z.boolean(), spaces: z.array(z.object({ state: z.string() })).nullable() })
export const spacesSwitch = z.object({
  enabled: z.boolean(),
  stillRunning: z.array(spaceFailure.extend({ id: z.string(), name: z.string() })),
})

/** "docker": the engine of the server's machine, whichever it is. "machine": that of the machine that the user has named. */
export const spacePlaceId = z.enum(['docker', 'machine'])
export type SpacePlaceId = z.output<typeof spacePlaceId>

/** A command that the user can run in a terminal of their own, or a page that tells how to install an engine. */
const placeRemedy = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['install', 'start']), command: z.string() }),
  z.object({ kind: z.literal('page'), url: z.string() }),
])
export type PlaceRemedy = z.output<typeof placeRemedy>

/**
 * GET and PUT /api/spaces/machine: whose container engine runs spaces beside that of the server's own machine, by the name that ssh
 * has for it. The text "" removes it.
 */
export const spacesMachine = z.object({ machine: z.string().nullable() })
export type SpacesMachine = z.output<typeof spacesMachine>

/** GET /api/spaces/places/{id}. A machine that is off takes its time. */
export const spacePlace = z.object({
  id: spacePlaceId,
  available: z.boolean(),
  machine: z.string().nullable(),
  version: z.string(),
  /** Whether spaces in this place can be held to an allowlist. */
  hostIsolation: z.boolean(),
  /** `memoryBytes`: what all containers have together, where the engine tells. */
  setup: z.object({ remedy: placeRemedy.nullable(), memoryBytes: z.number().nullable() }),
  /** Why it is not available. `reason`: what its programs say. */
  code: z.string().optional(),
  message: z.string().optional(),
  reason: z.string().optional(),
})
export type SpacePlace = z.output<typeof spacePlace>

/** GET /api/spaces/places/{id}/disk; also what POST .../image answers, which fetches the image, and POST .../clean-up, which removes it. */
export const placeDisk = z.object({
  /** What new spaces are made from. Null: it is not here. */
  imageBytes: z.number().nullable(),
  imagePulling: z.boolean(),
  imageFailure: spaceFailure.nullable(),
  spacesBytes: z.number(),
  /** The image was fetched for spaces, and there are none. */
  freesImage: z.boolean(),
})
export type PlaceDisk = z.output<typeof placeDisk>

/**
 * GET /api/spaces/places/{id}/forgotten: containers that this server has made and no longer knows, as after a backup was brought back.
 * DELETE .../forgotten/{id} removes one with all that is in it.
 */
export const forgottenSpace = z.object({
  id: z.string(),
  /** As its engine calls it. */ container: z.string(),
  name: z.string(),
  createdAt: z.string(),
})
export type ForgottenSpace = z.output<typeof forgottenSpace>

/** GET and PUT /api/spaces/idle-stop: when a space in which nothing happens is stopped. */
export const idleStop = z.object({
  enabled: z.boolean(),
  hours: z.number().transform((hours) => Math.min(168, Math.max(1, Math.round(hours)))),
})
export type IdleStop = z.output<typeof idleStop>
