import { z } from 'zod'
import { hostRepositorySchema, sourceControlContextSchema } from './source-control'

// POST /api/source-control/act changes an issue or a pull request at its host.

const numbered = { number: z.number().int().min(1) }
const ofItem = { ...numbered, kind: z.enum(['issue', 'pull']) }
const text = z.string().refine((value) => value.trim() !== '', 'A text is missing.')
/** The commit that the user has seen. When the branch has moved on, nothing is done: "HEAD_MOVED". */
const headSha = z.string().min(1)

const threadId = z.string().regex(/^[\w=+-]+$/)

/** Names that were ticked and unticked: what others change meanwhile stays. */
const listed = z.array(z.string().regex(/^(?!\.{1,2}$)./))
const listChange = { add: listed, remove: listed }

export const trackerActionSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('create-pull'),
    title: text,
    body: z.string().default(''),
    base: z.string().min(1),
    head: z.string().min(1),
    /** Where the branch `head` lies, when that is not the repository of the context. */
    headRepo: hostRepositorySchema.optional(),
    draft: z.boolean().default(false),
  }),
  z.object({ type: z.literal('edit-pull'), ...numbered, title: text, body: z.string().optional() }),
  z.object({ type: z.literal('merge'), ...numbered, headSha, method: z.enum(['merge', 'squash', 'rebase']) }),
  z.object({ type: z.literal('mark-ready'), ...numbered, headSha }),
  z.object({
    type: z.literal('review'),
    ...numbered,
    headSha,
    verdict: z.enum(['approve', 'request-changes']),
    body: z.string().default(''),
  }),
  z.object({ type: z.literal('comment'), ...ofItem, body: text }),
  /** Only at GitLab: a comment that can be answered and settled. */
  z.object({ type: z.literal('start-thread'), ...numbered, body: text }),
  z.object({ type: z.literal('reply'), ...numbered, threadId, body: text }),
  z.object({ type: z.literal('resolve-thread'), ...numbered, threadId, resolved: z.boolean() }),
  z.object({ type: z.literal('set-state'), ...ofItem, state: z.enum(['open', 'closed']) }),
  z.object({ type: z.literal('change-labels'), ...ofItem, ...listChange }),
  /** By the ids of GET /reviewers. */
  z.object({ type: z.literal('change-reviewers'), ...numbered, ...listChange }),
])
export type TrackerAction = z.output<typeof trackerActionSchema>

/**
 * One key, one effect: a window that got no answer, or one of 500 or above, repeats the call with the same key until it has another.
 * An answer from 400 to 499 says that nothing was done at the host. Keys are kept for a day.
 */
export const actRequestSchema = z.object({
  context: sourceControlContextSchema,
  idempotencyKey: z.string().min(8).max(100),
  action: trackerActionSchema,
})
export type ActRequest = z.input<typeof actRequestSchema>

export const actResultSchema = z.object({
  /** Of the item, which "create-pull" has only just got. */
  number: z.number(),
  /** Of what was made: a pull request, a comment. */
  url: z.string().optional(),
  /** The action was done when the same key came before. */
  replayed: z.boolean(),
  /** Not all of it was done, such as a review without its text. In a sentence for the user. */
  notice: z.string().optional(),
})
export type ActResult = z.output<typeof actResultSchema>
