import type { z } from 'zod'
import { checkRefusedAccount } from '../../accounts/accounts-store'
import type { HostRepository, SourceControlContext } from '../../contract/source-control'
import {
  hostedFileSchema,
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
import type { ComparedPull } from '../../contract/walkthroughs'
import { translateNow } from '../../i18n/translate-now'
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
export const useReferences = createPagedLists<ListQuestion, RepositoryReference>(async ({ context, filter }, { cursor, isFresh }) => {
  const { hiddenUpstream, ...page } = await readFromHost('references', referencePageSchema, context, { ...filter, cursor }, isFresh)
  return { ...page, ...(hiddenUpstream !== undefined && { problem: describeHiddenUpstream(hiddenUpstream) }) }
}, referenceKey)

/** Why the items of the repository that this was forked from are missing. Its name may be unknown. */
function describeHiddenUpstream(repository: string): string {
  return repository ? translateNow('references.hiddenUpstream', { repository }) : translateNow('references.hiddenOriginal')
}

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

/** `headSha`: after a push the server's answer for the commit before is too old. */
const diffs = createLoadCache<ComparedPull, PullDiff>(({ context, number, headSha }, { isFresh }) => {
  return readFromHost('diff', pullDiffSchema, context, { number: String(number), headSha }, isFresh)
})
export const usePullDiff = diffs.useLoaded

/** As it is with the pull request. */
export async function readPullFile({ context, headSha }: ComparedPull, path: string): Promise<string> {
  return (await readFromHost('file', hostedFileSchema, context, { path, ref: headSha })).text
}

const facts = createLoadCache<SourceControlContext, RepositoryFacts>((context, { isFresh }) => {
  return readFromHost('repository', repositoryFactsSchema, context, {}, isFresh)
})
export const useRepositoryFacts = facts.useLoaded
/** Unless they are known and new. */
export const loadRepositoryFacts = (context: SourceControlContext) => facts.load(context)

/** Also by the name that it has now, and what it was forked from, as far as some view has asked for that. */
export function knownFamilyOf(context: SourceControlContext): HostRepository[] {
  const { value } = facts.get(context) ?? {}
  return [context, ...(value ? [value] : []), ...(value?.upstream ? [value.upstream] : [])]
}
