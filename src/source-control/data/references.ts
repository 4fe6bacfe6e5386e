import type { z } from 'zod'
import { checkRefusedAccount } from '../../accounts/accounts-store'
import type { SourceControlContext } from '../../contract/source-control'
import {
  pullChecksSchema,
  pullDiffSchema,
  referencePageSchema,
  repositoryFactsSchema,
  trackerDetailSchema,
  type PullChecks,
  type ReferenceQuery,
  type RepositoryFacts,
  type RepositoryReference,
  type TrackerDetail,
} from '../../contract/trackers'
import { callServer } from '../../runtime/call-server'
import { createLoadCache } from './load-cache'
import { createPagedLists } from './paged-lists'

// Issues and pull requests as their host tells them.

type Query = Record<string, string | undefined>

export function readFromHost<Schema extends z.ZodType>(
  path: string,
  schema: Schema,
  context: SourceControlContext,
  query: Query = {},
  isFresh = false,
): Promise<z.output<Schema>> {
  const fields = { ...context, ...query, fresh: isFresh ? '1' : undefined }
  const answer = callServer(`/api/source-control/${path}`, schema, { query: fields })
  answer.catch(checkRefusedAccount)
  return answer
}

/** Names an item among those of one host. */
export function referenceKey({
  kind,
  number,
  sourceRepo: { owner, repo },
}: Pick<RepositoryReference, 'kind' | 'number' | 'sourceRepo'>): string {
  return `${kind} ${owner}/${repo}#${number}`.toLowerCase()
}

// ---- lists

export type ReferenceFilter = Pick<ReferenceQuery, 'kind' | 'state' | 'people' | 'query'>
type ListQuestion = { context: SourceControlContext; filter: ReferenceFilter }

/** The issues or pull requests of a repository. */
export const useReferences = createPagedLists<ListQuestion, RepositoryReference>(({ context, filter }, { cursor, isFresh }) => {
  return readFromHost('references', referencePageSchema, context, { ...filter, cursor }, isFresh)
}, referenceKey)

// ---- single ones

/** `context`: that of the repository in which the item lies. */
type ItemQuestion = { context: SourceControlContext; kind: RepositoryReference['kind']; number: number }

const details = createLoadCache<ItemQuestion, TrackerDetail>(
  ({ context, kind, number }, { isFresh }) => {
    return readFromHost('reference', trackerDetailSchema, context, { kind, number: String(number) }, isFresh)
  },
  { isBrowsed: true },
)
export const useReferenceDetail = details.useLoaded

const checks = createLoadCache<Omit<ItemQuestion, 'kind'>, PullChecks>(({ context, number }, { isFresh }) => {
  return readFromHost('checks', pullChecksSchema, context, { number: String(number) }, isFresh)
})
export const usePullChecks = checks.useLoaded

type PullDiff = z.output<typeof pullDiffSchema>

const diffs = createLoadCache<Omit<ItemQuestion, 'kind'> & { headSha: string }, PullDiff>(({ context, number }, { isFresh }) => {
  return readFromHost('diff', pullDiffSchema, context, { number: String(number) }, isFresh)
})
export const usePullDiff = diffs.useLoaded

const facts = createLoadCache<SourceControlContext, RepositoryFacts>((context, { isFresh }) => {
  return readFromHost('repository', repositoryFactsSchema, context, {}, isFresh)
})
export const useRepositoryFacts = facts.useLoaded
/** Unless they are known and new. */
export const loadRepositoryFacts = (context: SourceControlContext) => facts.load(context)

/** What a repository was forked from, if some view has asked for that. */
export const knownUpstreamOf = (context: SourceControlContext) => facts.get(context)?.value?.upstream ?? null
