import { z } from 'zod'
import { sourceControlContextSchema } from './source-control'

// Tours through a change, written by a model. GET /api/walkthrough answers at once what there is; POST /generate answers when a new
// one is finished, GET /progress tells meanwhile how far it is, POST /cancel ends it.

/** A pull request as it was at the commit `headSha`. */
const comparedPull = z.object({ context: sourceControlContextSchema, number: z.number().int().min(1), headSha: z.string() })
export type ComparedPull = z.output<typeof comparedPull>

/** The change that a tour is about. */
export const walkthroughSource = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('working-tree'), scope: z.enum(['all', 'staged', 'working']) }),
  /** What the second has over the point where they parted, and while it is checked out what isn't committed. `baseName`: a branch, for readers. */
  z.object({ kind: z.literal('branch'), baseRef: z.string().min(1), headRef: z.string().min(1), baseName: z.string().optional() }),
  z.object({ kind: z.literal('commit'), hash: z.string().min(1) }),
  comparedPull.extend({ kind: z.literal('pull') }),
])
export type WalkthroughSource = z.output<typeof walkthroughSource>

export const generateWalkthroughRequest = z.object({
  source: walkthroughSource,
  /** Also when the one that is there still fits. */
  force: z.boolean().default(false),
  /** Only waits for the one that is being written, and begins none. */
  joins: z.boolean().default(false),
  /** "provider/model"; left out: that of the settings. */
  model: z.string().optional(),
  /** The tag of the language, such as "de". */
  language: z
    .string()
    .regex(/^[a-z]{2,3}(-[A-Za-z]{2,4})?$/)
    .optional(),
})
export type GenerateWalkthroughInput = z.input<typeof generateWalkthroughRequest>
export type GenerateWalkthroughRequest = z.output<typeof generateWalkthroughRequest>

export const cancelWalkthroughRequest = z.object({ source: walkthroughSource })

export const walkthroughErrorCode = z.enum([
  'no-model',
  'empty-diff',
  'only-generated',
  'output-exhausted',
  'structured-output-unsupported',
  'context-too-small',
])
/** The answer of a failed call, and the reason why none can be written now. */
export const walkthroughFailure = z.object({
  error: z.string(),
  code: walkthroughErrorCode.optional().catch(undefined),
  /** The model that failed. */
  model: z.object({ providerID: z.string(), modelID: z.string() }).optional(),
  /** Both numbers come with "context-too-small". */
  requiredChars: z.number().optional(),
  availableChars: z.number().optional(),
})
export type WalkthroughFailure = z.output<typeof walkthroughFailure>

const stop = z.object({
  id: z.string(),
  title: z.string(),
  prose: z.string(),
  importance: z.enum(['critical', 'normal', 'context']),
  hunkIds: z.array(z.string()),
})

const chapter = z.object({
  id: z.string(),
  title: z.string(),
  icon: z.enum(['bug', 'wrench', 'path', 'flask', 'doc', 'gear']),
  stops: z.array(stop),
})

export const walkthrough = z.object({ focus: z.string().optional(), chapters: z.array(chapter) })
export type Walkthrough = z.output<typeof walkthrough>
export type WalkthroughChapter = Walkthrough['chapters'][number]
export type WalkthroughStop = WalkthroughChapter['stops'][number]

const hunk = z.object({
  /** The id stays the same for as long as the lines of the hunk do, wherever they stand. */
  id: z.string(),
  path: z.string(),
  /** The former path of a renamed file. */
  from: z.string().optional(),
  added: z.number(),
  deleted: z.number(),
  /** The head of its file's change, and this one hunk. A change without lines has only the head. */
  patch: z.string(),
  /** The end of a long one is left out, or all its lines. */
  isCut: z.boolean().optional(),
})
export type WalkthroughHunk = z.output<typeof hunk>

export const walkthroughResult = z.object({
  walkthrough: walkthrough.nullable(),
  hunks: z.array(hunk),
  readiness: z.union([z.object({ ready: z.literal(true) }), z.object({ ready: z.literal(false) }).and(walkthroughFailure)]),
  generating: z.boolean(),
})
export type WalkthroughResult = z.output<typeof walkthroughResult>

export const walkthroughStage = z.enum(['collecting', 'asking', 'retrying', 'assembling'])
export type WalkthroughStage = z.output<typeof walkthroughStage>

export const walkthroughProgress = z.object({ stage: walkthroughStage.nullable().catch(null) })
export const walkthroughCancelled = z.object({ cancelled: z.boolean() })
