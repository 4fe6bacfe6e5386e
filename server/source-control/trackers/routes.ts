/*
 * Enters the HTTP calls with which a window reads and changes issues and pull requests. Plain
 * reads go through `enterRead`, which checks the query, looks into one shared `ReadCache` and only
 * then asks the `Hosting` of the account. The states of many items and the pull requests of many
 * branches go to `Statuses` instead. An action runs through the `ActBook`, tells the other
 * listeners when it is done, and empties the cache whether it succeeded or not.
 */
import type { Hono } from 'hono'
import { z } from 'zod'
import { sourceControlContextSchema, type AccountRef, type SourceControlContext } from '../../../src/contract/source-control'
import { actRequestSchema, type ActResult } from '../../../src/contract/tracker-actions'
import { branchPullsRequestSchema, itemStatesRequestSchema, referenceQuerySchema } from '../../../src/contract/trackers'
import { readPath } from '../../files/paths'
import { findReadableFolder } from '../../git/readable-folder'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readQuery } from '../../http/query'
import type { ServicesWith } from '../../services'
import { openWhenAsked } from '../../storage/json-file'
import { requireInstance } from '../host-api'
import { ActBook } from './act-book'
import { findHosting } from './find-hosting'
import type { Hosting } from './hosting'
import { pictureQuerySchema, readPicture } from './pictures'
import { ReadCache } from './read-cache'
import { accountKey, Statuses } from './statuses'

const path = '/api/source-control'
/**
 * A query holds text, so "12" is turned into 12 first; 0 and 1.5 are refused.
 */
const numbered = z.object({ number: z.coerce.number().int().min(1) })
const itemQuery = numbered.extend({ kind: z.enum(['issue', 'pull']) })
/** Whoever reads a diff reads no more, and no model either. */
const longestDiff = 4 * 1024 * 1024

/** Issues and pull requests at GitHub and GitLab. */
export function enterTrackerCalls(http: Hono, services: ServicesWith<'accounts'>): void {
  const { accounts } = services
  const hostingOf = (account: AccountRef) => findHosting(services, account)
  const cache = new ReadCache()
  const statuses = new Statuses(hostingOf, services.bindings)
  const openActs = openWhenAsked(() => ActBook.open(services.environment.dataDirectory))

  /** A call that only reads: its query names the repository and the account, and what else the schema wants. */
  function enterRead<Schema extends z.ZodType>(
    name: string,
    schema: Schema,
    read: (hosting: Hosting, context: SourceControlContext, query: z.output<Schema>) => Promise<unknown>,
  ): void {
    http.get(`${path}/${name}`, async (context) => {
      // `fresh` stays out of the key, so that a fresh answer replaces the kept one instead of
      // standing beside it. Whatever text it has counts as yes, even "0".
      const { fresh, ...fields } = context.req.query()
      const asked = readQuery(context.req.raw, sourceControlContextSchema.strip())
      const query = readQuery(context.req.raw, schema)
      // The account is part of the key because two accounts may see different things in the same
      // repository. The same fields in another order make another key, which costs no more than
      // one further request.
      const key = [name, accountKey(asked), asked.owner, asked.repo, JSON.stringify(fields)].join(' ')
      return answerJson(await cache.read(key, Boolean(fresh), () => read(hostingOf(asked), asked, query)))
    })
  }

  enterRead('references', referenceQuerySchema, (hosting, context, query) => hosting.readReferences(context, query))
  enterRead('reference', itemQuery, (hosting, context, item) => hosting.readDetail({ ...context, ...item }))
  enterRead('checks', numbered, (hosting, context, { number }) => hosting.readChecks({ ...context, kind: 'pull', number }))
  enterRead('diff', numbered, (hosting, context, { number }) =>
    hosting.readDiff({ ...context, kind: 'pull', number }).then(cutDiff, (error: unknown) => {
      // As the second argument of `then`, this sees failures of `readDiff` only. Too large a diff
      // becomes an ordinary answer, which the cache keeps like others; any other failure goes on
      // to the caller.
      if (error instanceof HttpFailure && error.fields.code === 'DIFF_TOO_LARGE') return { diff: '', isCut: true }
      throw error
    }),
  )
  const file = z.object({ path: z.string().min(1), ref: z.string().min(1) })
  enterRead('file', file, async (hosting, context, wanted) => ({ text: await hosting.readFile(context, wanted) }))
  enterRead('repository', z.object({}), (hosting, context) => hosting.readFacts(context))
  // Blanks are trimmed only after the key was made, so "fix" and "fix " are kept apart though the
  // host is asked the same.
  const words = z.object({ query: z.string().default('') })
  enterRead('branches', words, async (hosting, context, { query }) => ({ branches: await hosting.listBranches(context, query.trim()) }))
  enterRead('labels', words, async (hosting, context, { query }) => ({ labels: await hosting.listLabels(context, query.trim()) }))
  enterRead('reviewers', words, async (hosting, context, { query }) => {
    return { reviewers: await hosting.listReviewers(context, query.trim()) }
  })

  http.get(`${path}/picture`, async (context) => {
    const { url, accountId, ...named } = readQuery(context.req.raw, pictureQuerySchema)
    return readPicture(accounts, services.environment, { ...requireInstance(named), accountId }, url)
  })

  http.post(`${path}/item-states`, async ({ req }) => {
    const { items, isFresh } = await readBody(req.raw, itemStatesRequestSchema)
    return answerJson(await statuses.readItems(items, isFresh))
  })
  http.post(`${path}/branch-pulls`, async ({ req }) => {
    const { branches, isFresh } = await readBody(req.raw, branchPullsRequestSchema)
    // Being `async`, it turns an error thrown by `readPath` into a rejection, so the `catch` below
    // covers bad paths as well.
    const find = async (directory: string) => findReadableFolder(services, req.raw, readPath(directory))
    // A folder that can't be looked at, such as that of an isolated space, must not spoil the answer for the others.
    const folders = new Map(
      await Promise.all(
        [...new Set(branches.map(({ directory }) => directory))].map(async (directory) => {
          return [directory, await find(directory).catch(() => null)] as const
        }),
      ),
    )
    // One question for each branch, in the order they came in, with null for a folder that
    // couldn't be looked at. Several branches of one directory share a single lookup.
    return answerJson(
      await statuses.readBranches(
        branches.map(({ directory, branch }) => ({ directory: folders.get(directory) ?? null, branch })),
        isFresh,
      ),
    )
  })

  http.post(`${path}/act`, async ({ req }) => {
    const { context, idempotencyKey, action } = await readBody(req.raw, actRequestSchema)
    // Stands before the `try`: if the book can't be opened, nothing was done at the host and the
    // cache may stay.
    const acts = await openActs()
    try {
      const result: ActResult = await acts.act(hostingOf(context), context, idempotencyKey, action)
      const { instance, owner, repo } = context
      // Reached only after success. The number comes from the result, not from the request.
      services.notices.publish('morvalen:source-control.activity', { instance, owner, repo, number: result.number })
      return answerJson(result)
    } finally {
      // After a failure, too: nobody knows what it has left.
      cache.clear()
    }
  })
}

/** Whole files, so that nobody takes half a change for the whole one. */
function cutDiff(diff: string): { diff: string; isCut: boolean } {
  // Counts characters, not bytes: up to 4,194,304 of them pass uncut.
  if (diff.length <= longestDiff) return { diff, isCut: false }
  // Looks backwards from the limit for the start of a file. If the last one begins after a line
  // break at 4,000,000, the first 4,000,001 characters stay, that line break included. The first
  // file has no line break before it, so when it alone is longer than the limit, `end` is -1 and
  // the diff is empty but marked as cut.
  const end = diff.lastIndexOf('\ndiff --git ', longestDiff)
  return { diff: diff.slice(0, Math.max(0, end + 1)), isCut: true }
}
