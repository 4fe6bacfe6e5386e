/*
 * Answers requests in the shape of GitHub's GraphQL and REST interfaces from one TestHostData held
 * in memory. answerGitHub picks the interface by path: GraphQL runs through the graphql library
 * with a root object of plain values and functions, while REST takes the path apart with one
 * regular expression and branches on its pieces. Both sides read and change the same live items,
 * so a pull request merged or commented over REST shows up in the next GraphQL answer.
 * Repositories and items describe each other through functions, which run when a question selects
 * the field, and this keeps their circular links from recursing without end.
 */
import { schema as published } from '@octokit/graphql-schema'
import { buildSchema, graphql, type GraphQLSchema } from 'graphql'
import { labelColors, type TestComment, type TestHostData, type TestItem, type TestRepository, type TestThread } from './test-host-data'

// GitHub's interfaces over the data of a test. Questions in GraphQL are checked against the schema that GitHub publishes.

export type HostCall = { method: string; path: string; query: URLSearchParams; json: Record<string, unknown>; accept: string; user: string }
export type HostReply = { status: number; body: unknown; headers?: Record<string, string> }

/**
 * Filled by the first GraphQL question and kept for the life of the module, because parsing the
 * published schema is far too much work to repeat for each call.
 */
let schema: GraphQLSchema | null = null

/**
 * assumeValid skips the check of the schema itself. Questions are still validated against it when
 * graphql runs them, so a misspelt field comes back as an error.
 */
function readSchema(): GraphQLSchema {
  return (schema ??= buildSchema(published.idl, { assumeValid: true }))
}

/**
 * Serves both as the table from login to numeric id and as the full list of people who can be
 * assigned. A login that is absent here gets an undefined id in REST replies.
 */
export const userIds: Record<string, number> = { ada: 1, ben: 2 }
const origin = 'https://github.com'
const repositoryUrl = ({ owner, name }: TestRepository) => `${origin}/${owner}/${name}`
const personOf = (login: string) => ({ __typename: 'User', login, avatarUrl: `https://avatars.example/${login}.png` })

/** A connection over a list, whose cursors are places in it. */
function connect<Item>(items: readonly Item[], { first, last, after }: { first?: number; last?: number; after?: string }) {
  // A cursor is the number of items already passed, so it is also the index of the next one. With
  // five items, first 2 and after "2", the start is 2, the page holds items 2 and 3, their cursors
  // are "3" and "4", endCursor is "4" and hasNextPage is true. When last is given it wins over
  // after: last 2 starts at 3.
  const start = last ? Math.max(0, items.length - last) : Number(after ?? 0)
  // A page asked for with last runs to the end of the list, and one with neither first nor last
  // holds everything from the start position on.
  const page = items.slice(start, last ? undefined : start + (first ?? items.length))
  return {
    totalCount: items.length,
    nodes: page,
    edges: page.map((node, index) => ({ node, cursor: String(start + index + 1) })),
    pageInfo: { hasNextPage: start + page.length < items.length, endCursor: String(start + page.length) },
  }
}

/**
 * GraphQL answers come as a promise and REST answers come directly, so a caller has to await the
 * result to treat both alike.
 */
export function answerGitHub(data: TestHostData, call: HostCall): Promise<HostReply> | HostReply {
  if (call.path === '/graphql') return answerGraphql(data, call)
  return answerRest(data, call)
}

// ---- GraphQL

async function answerGraphql(data: TestHostData, { json, user }: HostCall): Promise<HostReply> {
  // The library's default resolver reads each field from this object and, where it finds a
  // function, calls it with the field's arguments. Queries and mutations share the object, which
  // works as long as no two of them have the same name.
  const root = {
    repository: ({ owner, name }: { owner: string; name: string }) => {
      const found = data.find(`${owner}/${name}`)
      // The extra type property travels on the error and is picked up again below from
      // originalError, which is how a caller tells a repository that isn't there from one it may
      // not see.
      if (!found) throw Object.assign(new Error('Could not resolve to a Repository.'), { type: 'NOT_FOUND' })
      if (found.isHidden) throw Object.assign(new Error('Resource protected by organization SAML enforcement.'), { type: 'FORBIDDEN' })
      return describeRepository(data, found, user)
    },
    // What remains after query is taken out, first and after among it, goes to connect as the
    // page.
    search: ({ query, ...page }: { query: string; first: number; after?: string }) => connect(searchItems(data, query, user), page),
    // Review threads are the one kind of node that can be looked up by id. The __typename is
    // needed because the field's type is an interface and the library must learn which object type
    // stands behind it. An unknown id answers null.
    node: ({ id }: { id: string }) => {
      const [thread] = findThread(data, id)
      return thread && { __typename: 'PullRequestReviewThread', ...describeThread(thread, user) }
    },
    ...describeChanges(data, user),
  }
  // graphql doesn't reject when a resolver throws. It resolves with the errors beside whatever
  // data could be gathered, so both parts are passed on.
  const { data: answer, errors } = await graphql({
    schema: readSchema(),
    source: String(json.query),
    rootValue: root,
    variableValues: json.variables as Record<string, unknown>,
  })
  // Errors of syntax or validation were not thrown by a resolver, so they have no type. The key
  // errors is left out of the reply altogether when there were none, and the status is 200 in
  // either case.
  const described = errors?.map((error) => ({
    message: error.message,
    path: error.path,
    type: (error.originalError as { type?: string } | undefined)?.type,
  }))
  return { status: 200, body: { data: answer, ...(described && { errors: described }) } }
}

/**
 * Sorts a copy, because sort works in place and would otherwise reorder the repository's own
 * items. Comparing the times as text gives the right order while all are ISO strings of the same
 * form.
 */
const newestFirst = (items: readonly TestItem[]) => [...items].sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))

/**
 * Builds the object from which the library resolves a repository. The parent and the lists of
 * items are functions because describeItem leads back here; building them at once would never
 * finish.
 */
function describeRepository(data: TestHostData, repository: TestRepository, user: string): Record<string, unknown> {
  // Turns a failed lookup into null, so asking for an unknown number gives an empty field and not
  // an error.
  const describe = (item: TestItem | undefined) => (item ? describeItem(data, repository, item, user) : null)
  const find = (number: number) => repository.items.find((item) => item.number === number)
  return {
    name: repository.name,
    owner: { __typename: 'User', login: repository.owner },
    url: repositoryUrl(repository),
    defaultBranchRef: { name: 'main' },
    isFork: repository.parent !== null,
    // A parent that mayRead refuses is given as null, while isFork still tells that there is one.
    // The assertions hold only if mayRead accepts nothing but repositories that find can return.
    parent: () => (data.mayRead(repository.parent) ? describeRepository(data, data.find(repository.parent!)!, user) : null),
    // Matches the query anywhere in the login, so "e" finds ben, and an empty query finds
    // everybody. refs and labels below search their names in the same way, with case respected.
    assignableUsers: ({ query }: { query: string }) => ({
      nodes: Object.keys(userIds)
        .filter((login) => login.includes(query))
        .map(personOf),
    }),
    refs: ({ query }: { query: string }) => ({
      nodes: repository.branches.filter((name) => name.includes(query)).map((name) => ({ name })),
    }),
    labels: ({ query }: { query: string }) => ({
      nodes: repository.labels.filter((name) => name.includes(query)).map((name) => ({ name, color: labelColors[name] })),
    }),
    viewerPermission: 'WRITE',
    mergeCommitAllowed: true,
    squashMergeAllowed: true,
    rebaseMergeAllowed: false,
    viewerDefaultMergeMethod: 'SQUASH',
    // Issues and pull requests are numbered in one list, so these three fields share a lookup. The
    // __typename set by describeItem tells the library which of the two was found.
    issueOrPullRequest: ({ number }: { number: number }) => describe(find(number)),
    issue: ({ number }: { number: number }) => describe(find(number)),
    pullRequest: ({ number }: { number: number }) => describe(find(number)),
    // States arrive as the schema's upper-case names and are compared with the upper-cased state
    // of the item. Leaving them out lets all issues through.
    issues: ({ states, ...page }: { states?: string[]; first: number }) => {
      const found = repository.items.filter((item) => item.kind === 'issue' && (!states || states.includes(item.state.toUpperCase())))
      return connect(newestFirst(found).map(describe), page)
    },
    // Goes by pullState and not by the raw state: a merged pull request is stored as closed, yet
    // it is found under MERGED and not under CLOSED.
    pullRequests: ({ states, headRefName, ...page }: { states?: string[]; headRefName?: string; first: number }) => {
      const found = repository.items.filter((item) => {
        return item.kind === 'pull' && (!states || states.includes(pullState(item))) && (!headRefName || item.head === headRefName)
      })
      return connect(newestFirst(found).map(describe), page)
    },
  }
}

/**
 * Merging also sets state to closed, so isMerged must be looked at first.
 */
const pullState = (item: TestItem) => (item.isMerged ? 'MERGED' : item.state.toUpperCase())

/**
 * Builds the fields that issues and pull requests share and spreads the rest in for pull requests;
 * for an issue the spread value is false, which adds nothing. The id has the form
 * "owner/name#number", which markPullRequestReadyForReview splits again, so the two must change
 * together.
 */
function describeItem(data: TestHostData, repository: TestRepository, item: TestItem, user: string): Record<string, unknown> {
  const isPull = item.kind === 'pull'
  const url = `${repositoryUrl(repository)}/${isPull ? 'pull' : 'issues'}/${item.number}`
  // The spread comes first so that the author's login is then replaced by a person object.
  // viewerDidAuthor depends on who asks, which is why user is handed down through all these
  // functions.
  const comment = (one: TestComment) => ({
    ...one,
    author: personOf(one.author),
    url: `${url}#${one.id}`,
    viewerDidAuthor: one.author === user,
  })
  // May come back undefined when the head repository isn't in the data. The field headRepository
  // then resolves to null and the head branch's name is still given.
  const headRepository = data.find(item.headRepo)
  return {
    __typename: isPull ? 'PullRequest' : 'Issue',
    id: `${repository.owner}/${repository.name}#${item.number}`,
    number: item.number,
    title: item.title,
    body: item.body,
    url,
    createdAt: item.createdAt,
    updatedAt: item.updatedAt,
    closedAt: item.closedAt,
    author: personOf(item.author),
    // Has to stay a function, since describeRepository can describe this very item again.
    repository: () => describeRepository(data, repository, user),
    assignees: { nodes: item.assignees.map(personOf) },
    labels: { nodes: item.labels.map((name) => ({ name, color: labelColors[name] ?? 'ededed' })) },
    comments: (page: { last?: number }) => connect(item.comments.map(comment), page),
    state: isPull ? pullState(item) : item.state.toUpperCase(),
    stateReason: item.stateReason?.toUpperCase() ?? null,
    ...(isPull && {
      isDraft: item.isDraft,
      headRefName: item.head,
      baseRefName: item.base,
      headRefOid: item.headSha,
      headRepository: headRepository && (() => describeRepository(data, headRepository, user)),
      mergeable: item.mergeState === 'dirty' ? 'CONFLICTING' : 'MERGEABLE',
      mergeStateStatus: item.mergeState.toUpperCase(),
      statusCheckRollup: item.runs.length > 0 ? { contexts: (page: { first: number }) => describeRuns(item, page) } : null,
      reviewDecision: item.reviews.at(-1)?.verdict === 'approved' ? 'APPROVED' : 'REVIEW_REQUIRED',
      additions: 5,
      deletions: 2,
      changedFiles: 1,
      files: { nodes: [{ path: 'lamp.ts', additions: 5, deletions: 2 }] },
      reviews: {
        nodes: item.reviews.map((review) => ({ ...comment(review), submittedAt: review.createdAt, state: review.verdict.toUpperCase() })),
      },
      latestReviews: { nodes: item.reviews.map(({ author }) => ({ author: personOf(author) })) },
      reviewRequests: { nodes: item.reviewers.map((login) => ({ requestedReviewer: personOf(login) })) },
      reviewThreads: { nodes: item.threads.map((thread) => describeThread(thread, user, url)) },
      commits: {
        totalCount: 1,
        nodes: [
          {
            commit: {
              oid: item.headSha,
              messageHeadline: item.title,
              committedDate: item.createdAt,
              url: `${repositoryUrl(repository)}/commit/${item.headSha}`,
              author: { name: 'Ada Quay', user: personOf('ada') },
            },
          },
        ],
      },
    }),
  }
}

/**
 * Used from two sides: from a pull request, which passes its own address for the links of the
 * comments, and from a lookup by node id, which knows only the thread and falls back on the bare
 * origin.
 */
function describeThread({ id, path, line, isResolved, comments }: TestThread, user: string, url = origin): Record<string, unknown> {
  const described = comments.map((one) => ({
    ...one,
    author: personOf(one.author),
    url: `${url}#${one.id}`,
    viewerDidAuthor: one.author === user,
  }))
  return {
    id,
    path: path ?? '',
    line,
    isResolved,
    viewerCanResolve: true,
    viewerCanUnresolve: true,
    viewerCanReply: true,
    comments: (page: { first?: number; last?: number }) => connect(described, page),
  }
}

/**
 * Gives a page of the runs together with counts per state. The counts cover all runs of the item,
 * not just those on the page.
 */
function describeRuns(item: TestItem, page: { first: number }) {
  // A finished run counts under its conclusion and one without a conclusion under its status. Two
  // runs that ended in success and one still queued give SUCCESS 2 and QUEUED 1.
  const count = (state: string) => item.runs.filter(({ conclusion, status }) => (conclusion ?? status).toUpperCase() === state).length
  const states = [...new Set(item.runs.map(({ conclusion, status }) => (conclusion ?? status).toUpperCase()))]
  return {
    ...connect(
      item.runs.map((run, index) => ({
        __typename: 'CheckRun',
        id: `run-${index}`,
        name: run.name,
        status: run.status.toUpperCase(),
        conclusion: run.conclusion?.toUpperCase() ?? null,
        startedAt: item.createdAt,
        completedAt: run.conclusion && item.updatedAt,
        detailsUrl: `${origin}/runs/${index}`,
        summary: run.summary,
        checkSuite: { workflowRun: { workflow: { name: 'Build' } } },
        steps: {
          nodes: (run.steps ?? []).map((step, number) => ({
            ...step,
            number: number + 1,
            status: 'COMPLETED',
            conclusion: step.conclusion.toUpperCase(),
          })),
        },
        annotations: {
          nodes: (run.annotations ?? []).map(({ line, ...one }) => ({
            ...one,
            annotationLevel: 'FAILURE',
            location: { start: { line }, end: { line } },
          })),
        },
      })),
      page,
    ),
    checkRunCountsByState: states.map((state) => ({ state, count: count(state) })),
    statusContextCountsByState: [],
  }
}

/** The few words of GitHub's search that this program uses; all others must stand in the title. */
function searchItems(data: TestHostData, query: string, user: string): unknown[] {
  // No issue lies in two repositories at once, so several need the word between them.
  const [named = '', inner = ''] = /^\((.+?)\)/.exec(query) ?? []
  // For "(repo:ada/lamp OR repo:ada/desk) is:open", inner holds the text between the brackets and
  // each part loses its "repo:". A repository that can't be found drops out and the search goes on
  // in the others.
  const places = inner.split(' OR ').flatMap((word) => data.find(word.replace('repo:', '')) ?? [])
  // Splits the rest at spaces but keeps quoted text attached, so reason:"not planned" stays one
  // word and can match its key in the table below.
  const words = query.slice(named.length).match(/(?:[^\s"]+|"[^"]*")+/g) ?? []
  // The keys must equal the words exactly. The entry for sorting accepts every item because the
  // results are always sorted that way; without it the word would be looked for in titles and
  // nothing would match.
  const tests: Record<string, (item: TestItem) => boolean> = {
    'is:issue': ({ kind }) => kind === 'issue',
    'is:pr': ({ kind }) => kind === 'pull',
    'is:open': ({ state }) => state === 'open',
    'is:closed': ({ state }) => state === 'closed',
    'is:merged': ({ isMerged }) => isMerged,
    'is:unmerged': ({ isMerged }) => !isMerged,
    'reason:completed': ({ stateReason }) => stateReason === 'completed',
    'reason:"not planned"': ({ stateReason }) => stateReason === 'not_planned',
    'author:@me': ({ author }) => author === user,
    'review-requested:@me': ({ reviewers }) => reviewers.includes(user),
    'sort:updated-desc': () => true,
  }
  // Returns undefined for other words, so that the chain in fits moves on to the title. The
  // comparison is between texts, hence the date in the query should be written like the stored
  // times.
  const isBefore = (word: string) =>
    word.startsWith('updated:<=') ? (item: TestItem) => item.updatedAt <= word.slice('updated:<='.length) : undefined
  // Every word must hold. Each is tried as a known qualifier, then as a date limit, then as part
  // of the title regardless of case.
  const fits = (item: TestItem) =>
    words.every((word) => (tests[word] ?? isBefore(word) ?? (() => item.title.toLowerCase().includes(word.toLowerCase())))(item))
  const found = places.flatMap((repository) => repository.items.filter(fits).map((item) => ({ repository, item })))
  // Sorting after the repositories are joined puts their items into one common order, newest
  // change first.
  found.sort((one, other) => other.item.updatedAt.localeCompare(one.item.updatedAt))
  return found.map(({ repository, item }) => describeItem(data, repository, item, user))
}

/**
 * Gives back the stored thread itself, so what the mutations do to it lasts. The empty array lets
 * callers destructure and get undefined when the id is unknown.
 */
function findThread(data: TestHostData, id: string): [TestThread, TestItem] | [] {
  for (const { items } of data.repositories.values()) {
    for (const item of items) for (const thread of item.threads) if (thread.id === id) return [thread, item]
  }
  return []
}

function describeChanges(data: TestHostData, user: string) {
  // Makes the two mutations that differ only in the value they set.
  const settle =
    (isResolved: boolean) =>
    ({ input }: { input: { threadId: string } }) => {
      // The id must belong to a thread. For an unknown one this line throws, which the library
      // reports among the errors of the reply.
      findThread(data, input.threadId)[0]!.isResolved = isResolved
      return { clientMutationId: null }
    }
  return {
    resolveReviewThread: settle(true),
    unresolveReviewThread: settle(false),
    markPullRequestReadyForReview: ({ input }: { input: { pullRequestId: string } }) => {
      // Undoes the id made by describeItem: "ada/lamp#7" gives the path "ada/lamp" and the number
      // "7", which must be converted before it can equal item.number.
      const [path = '', number] = input.pullRequestId.split('#')
      data.find(path)!.items.find((item) => item.number === Number(number))!.isDraft = false
      return { clientMutationId: null }
    },
    // data.comment creates the reply and the push attaches it to the thread, so later questions
    // about the thread include it.
    addPullRequestReviewThreadReply: ({ input }: { input: { pullRequestReviewThreadId: string; body: string } }) => {
      const reply = data.comment(user, input.body)
      findThread(data, input.pullRequestReviewThreadId)[0]!.comments.push(reply)
      return { comment: { url: `${origin}#${reply.id}` } }
    },
  }
}

// ---- REST

const missing: HostReply = { status: 404, body: { message: 'Not Found' } }

function answerRest(data: TestHostData, { method, path, query, json, accept, user }: HostCall): HostReply {
  // For "/repos/ada/lamp/issues/7/labels/bug" the pieces are ada, lamp, issues, 7, labels and bug.
  // Paths without a number leave that piece undefined, and the code below uses this to tell
  // requests about the repository from those about one item.
  const [, owner, name, kind, number, part, last] = /^\/repos\/([^/]+)\/([^/]+)\/(\w+)(?:\/(\d+))?(?:\/(\w+))?(?:\/(.+))?$/.exec(path) ?? []
  const repository = data.find(`${owner}/${name}`)
  if (!repository) return missing
  // A repository found under a name that isn't its present one has been renamed. The reply
  // redirects to the new address, with 307 for writing requests because that status makes a client
  // repeat the method and body.
  if (repository.name !== name) {
    const location = `https://api.github.com${path.replace(`/${owner}/${name}`, `/${repository.owner}/${repository.name}`)}`
    return { status: method === 'GET' ? 301 : 307, body: {}, headers: { location } }
  }
  const url = repositoryUrl(repository)
  const writer = { id: userIds[user], login: user }
  const describe = (comment: TestComment) => {
    return {
      id: comment.id,
      body: comment.body,
      created_at: comment.createdAt,
      user: { id: userIds[comment.author] },
      html_url: `${url}#${comment.id}`,
    }
  }
  if (!number) {
    if (kind === 'labels')
      return { status: 200, body: repository.labels.map((label) => ({ name: label, color: labelColors[label] ?? 'ededed' })) }
    if (kind === 'branches') return { status: 200, body: repository.branches.map((branch) => ({ name: branch })) }
    if (kind === 'assignees') return { status: 200, body: Object.keys(userIds).map((login) => ({ login, avatar_url: null })) }
    if (kind === 'contents') {
      // The file's path may hold slashes and dots that the pattern above divides, so it is taken
      // from the request path whole. A ref must be in the query, though its value isn't used to
      // choose a version.
      const text = query.has('ref') && repository.files?.[decodeURIComponent(path.split('/contents/')[1]!)]
      return text ? { status: 200, body: text } : missing
    }
    if (kind !== 'pulls') return missing
    if (method === 'GET') {
      // The head is compared as "owner:branch", so an item from ben/lamp on the branch fix matches
      // "ben:fix". The null in the list lets any base through when the query names none. Closed
      // pull requests are listed too.
      const found = repository.items.filter(
        (item) =>
          item.kind === 'pull' &&
          `${item.headRepo.split('/')[0]}:${item.head}` === query.get('head') &&
          [null, item.base].includes(query.get('base')),
      )
      return {
        status: 200,
        body: found.map((item) => ({
          number: item.number,
          html_url: `${url}/pull/${item.number}`,
          created_at: item.createdAt,
          user: { id: userIds[item.author] },
        })),
      }
    }
    // Accepts both "ben:fix" and plain "fix"; the latter is taken as a branch of this repository's
    // own owner.
    const [headOwner, head] = String(json.head).includes(':') ? String(json.head).split(':') : [repository.owner, String(json.head)]
    if (repository.items.some((item) => item.kind === 'pull' && item.head === head && item.state === 'open')) {
      return {
        status: 422,
        body: { message: 'Validation Failed', errors: [{ message: `A pull request already exists for ${headOwner}:${head}.` }] },
      }
    }
    const time = new Date().toISOString()
    // A fork may have another name than the target, which head_repo gives; otherwise the name from
    // the path is used. Both times come from one value, so a new item starts with equal createdAt
    // and updatedAt.
    const added = data.addItem(`${owner}/${name}`, {
      kind: 'pull',
      title: String(json.title),
      body: String(json.body),
      base: String(json.base),
      head,
      headRepo: `${headOwner}/${json.head_repo ?? name}`,
      isDraft: Boolean(json.draft),
      author: user,
      createdAt: time,
      updatedAt: time,
    })
    return { status: 201, body: { number: added.number, html_url: `${url}/pull/${added.number}` } }
  }

  const item = repository.items.find((one) => one.number === Number(number))
  if (!item) return missing
  const itself = { number: item.number, html_url: `${url}/${kind}/${number}`, merged: item.isMerged, user: writer }
  // Writing counts as a change to the item. This must stand before the switch, because closing and
  // merging copy updatedAt into closedAt.
  item.updatedAt = method === 'GET' ? item.updatedAt : new Date().toISOString()
  // The trim turns "GET " into "GET" when no part follows the number, so requests for the item
  // itself match the short cases.
  switch (`${method} ${part ?? ''}`.trim()) {
    case 'GET':
      // The same address gives either the item or its diff, depending on the Accept header. A diff
      // of null answers 406.
      return accept.endsWith('diff')
        ? { status: repository.diff === null ? 406 : 200, body: repository.diff ?? {} }
        : { status: 200, body: itself }
    case 'PATCH':
      // The two changes are independent, so one request can close and retitle. Reopening clears
      // closedAt, and a body is taken over when a title comes with it.
      if (json.state) Object.assign(item, { state: json.state, closedAt: json.state === 'closed' ? item.updatedAt : null })
      if (json.title) Object.assign(item, { title: json.title, body: json.body ?? item.body })
      return { status: 200, body: itself }
    case 'PUT merge':
      // The caller names the commit it wants merged. If the head has moved since, the answer is
      // 409 and the item isn't merged; 405 means that the state of the pull request itself forbids
      // it.
      if (json.sha !== item.headSha) return { status: 409, body: { message: 'Head branch was modified. Review and try the merge again.' } }
      if (item.mergeState !== 'clean' || item.isMerged) return { status: 405, body: { message: 'Pull Request is not mergeable' } }
      Object.assign(item, { isMerged: true, state: 'closed', closedAt: item.updatedAt })
      return { status: 200, body: { merged: true } }
    case 'GET comments':
      return { status: 200, body: item.comments.map(describe) }
    case 'POST comments': {
      const comment = data.comment(user, String(json.body))
      item.comments.push(comment)
      return { status: 201, body: describe(comment) }
    }
    case 'GET reviews':
      return {
        status: 200,
        body: item.reviews.map((review) => ({ ...describe(review), state: review.verdict.toUpperCase(), submitted_at: review.createdAt })),
      }
    case 'POST reviews': {
      // Any event other than APPROVE is stored as a request for changes. The review goes to the
      // end of the list, where describeItem reads the last verdict for reviewDecision.
      const review = {
        ...data.comment(user, String(json.body)),
        verdict: json.event === 'APPROVE' ? ('approved' as const) : ('changes_requested' as const),
        sha: String(json.commit_id),
      }
      item.reviews.push(review)
      return { status: 200, body: describe(review) }
    }
    case 'POST labels':
      // The set keeps labels unique: adding bug and ui to an item that has bug gives bug and ui.
      item.labels = [...new Set([...item.labels, ...(json.labels as string[])])]
      return { status: 200, body: [] }
    case 'DELETE labels': {
      // Label names stand encoded in the path, so "help%20wanted" must be decoded before it is
      // compared.
      const label = decodeURIComponent(last ?? '')
      if (!item.labels.includes(label)) return missing
      item.labels = item.labels.filter((other) => other !== label)
      return { status: 200, body: [] }
    }
    case 'POST requested_reviewers':
    case 'DELETE requested_reviewers': {
      const named = json.reviewers as string[]
      // The named people are taken out first in both cases and put back at the end only for POST.
      // Asking ada again when the list is ada, ben gives ben, ada, without a duplicate.
      item.reviewers = [...item.reviewers.filter((login) => !named.includes(login)), ...(method === 'POST' ? named : [])]
      return { status: 200, body: itself }
    }
    default:
      return missing
  }
}
