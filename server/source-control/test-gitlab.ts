/*
 * Answers requests in the shape of GitLab's REST and GraphQL interfaces from the same kind of
 * TestHostData that the GitHub side uses. answerGitLab sends the path "graphql" to a small schema
 * written out here and hands other paths to answerRest, which splits them with a regular
 * expression, settles requests about the project, its labels and its pipelines first, and then
 * works on a single issue or merge request. Changes are made to the stored items themselves, so
 * later answers from either interface show them. Ids of projects and pipelines aren't stored but
 * calculated, and the code that makes them must agree with the code that reads them.
 */
import { buildSchema, graphql } from 'graphql'
import { userIds, type HostCall, type HostReply } from './test-github'
import { labelColors, type TestComment, type TestHostData, type TestItem, type TestRepository } from './test-host-data'

// GitLab's interfaces over the data of a test: version 4 of the one that speaks REST, and as much of the other as this program asks.

const schema = buildSchema(`
  type Query { project(fullPath: ID!): Project }
  type Project {
    fullPath: ID!
    mergeRequest(iid: String!): MergeRequest
    mergeRequests(iids: [String!], sourceBranches: [String!], sort: MergeRequestSort, first: Int, after: String): MergeRequestConnection
    issues(iids: [String!]): IssueConnection
  }
  enum MergeRequestSort { CREATED_DESC CREATED_ASC UPDATED_DESC UPDATED_ASC }
  enum MergeRequestState { merged opened closed locked all }
  enum DetailedMergeStatus { MERGEABLE CONFLICT NOT_APPROVED CHECKING }
  enum PipelineStatusEnum { SUCCESS FAILED RUNNING }
  type MergeRequestConnection { nodes: [MergeRequest] pageInfo: PageInfo! }
  type PageInfo { hasNextPage: Boolean! endCursor: String }
  type MergeRequest {
    iid: String! title: String! webUrl: String state: MergeRequestState! draft: Boolean! sourceBranch: String! targetBranch: String!
    diffHeadSha: String detailedMergeStatus: DetailedMergeStatus mergedAt: String updatedAt: String! commitCount: Int
    project: Project! sourceProject: Project headPipeline: Pipeline diffStatsSummary: DiffStatsSummary diffStats: [DiffStats!]
  }
  type DiffStats { path: String! additions: Int! deletions: Int! }
  type DiffStatsSummary { additions: Int! deletions: Int! fileCount: Int! }
  type Pipeline { status: PipelineStatusEnum! }
  type IssueConnection { nodes: [Issue] }
  type Issue { iid: ID! title: String! webUrl: String! state: String! }
`)

const pathOf = ({ owner, name }: TestRepository) => `${owner}/${name}`
/**
 * A project's id is its place in the map plus one, so the second repository has id 2. answerRest
 * subtracts the one again, and ids stay stable only while no repository is removed or put in
 * earlier.
 */
const idOf = (data: TestHostData, repository: TestRepository) => [...data.repositories.values()].indexOf(repository) + 1
/**
 * isMerged is asked first because a merged item is also stored as closed.
 */
const stateOf = (item: TestItem) => (item.isMerged ? 'merged' : item.state === 'open' ? 'opened' : 'closed')
/**
 * Gives the word that stands in both web addresses and REST paths; answerRest compares it with the
 * path to choose the right kind of item.
 */
const section = (item: TestItem) => (item.kind === 'issue' ? 'issues' : 'merge_requests')
/**
 * REST uses these values as they are and GraphQL in upper case, so each must also exist in
 * DetailedMergeStatus once raised, as not_approved does in NOT_APPROVED.
 */
const mergeStatus = { clean: 'mergeable', dirty: 'conflict', blocked: 'not_approved' }
const pipelineOf = ({ runs }: TestItem) => {
  // One failure outweighs runs that are still going: a failed run beside an unfinished one gives
  // failed. An item without runs has no pipeline, which the return below expresses as null.
  const status = runs.some(({ conclusion }) => conclusion === 'failure')
    ? 'failed'
    : runs.some(({ conclusion }) => conclusion === null)
      ? 'running'
      : 'success'
  return runs.length > 0 ? status : null
}

/**
 * Paths come here without a leading slash. The origin is passed in because addresses in the
 * replies are built on it.
 */
export async function answerGitLab(data: TestHostData, origin: string, call: HostCall): Promise<HostReply> {
  if (call.path === 'graphql') {
    // An unknown project resolves to null without an error, as the schema lets project be empty.
    const rootValue = { project: ({ fullPath }: { fullPath: string }) => describeForGraph(data, origin, data.find(fullPath)) }
    const { data: answer, errors } = await graphql({
      schema,
      source: String(call.json.query),
      rootValue,
      variableValues: call.json.variables as Record<string, unknown>,
    })
    // Only the messages of errors are passed on, next to the data that could still be resolved,
    // and the status stays 200.
    return { status: 200, body: { data: answer, ...(errors && { errors: errors.map(({ message }) => ({ message })) }) } }
  }
  return answerRest(data, origin, call)
}

/**
 * Describes a project for the library's default resolver. Items can be built at once here because
 * their project and sourceProject hold just a fullPath and don't lead back to a full description.
 */
function describeForGraph(data: TestHostData, origin: string, repository: TestRepository | undefined): Record<string, unknown> | null {
  if (!repository) return null
  const describe = (item: TestItem) => ({
    iid: String(item.number),
    title: item.title,
    webUrl: `${origin}/${pathOf(repository)}/-/${section(item)}/${item.number}`,
    state: stateOf(item),
    draft: item.isDraft,
    sourceBranch: item.head,
    targetBranch: item.base,
    diffHeadSha: item.headSha,
    detailedMergeStatus: mergeStatus[item.mergeState].toUpperCase(),
    mergedAt: item.isMerged ? item.closedAt : null,
    updatedAt: item.updatedAt,
    project: { fullPath: pathOf(repository) },
    sourceProject: { fullPath: item.headRepo },
    commitCount: 1,
    headPipeline: pipelineOf(item) && { status: pipelineOf(item)!.toUpperCase() },
    diffStatsSummary: { additions: 5, deletions: 2, fileCount: 1 },
    diffStats: [{ path: 'lamp.ts', additions: 5, deletions: 2 }],
  })
  // A filter that is left out lets everything through, and those given must all hold. Numbers are
  // compared as text, since the schema passes iids as strings.
  const listOf = (kind: TestItem['kind'], { iids, sourceBranches }: { iids?: string[]; sourceBranches?: string[] }) => ({
    nodes: repository.items
      .filter((item) => {
        return (
          item.kind === kind && (!iids || iids.includes(String(item.number))) && (!sourceBranches || sourceBranches.includes(item.head))
        )
      })
      .map(describe),
  })
  return {
    fullPath: pathOf(repository),
    // Reuses the list with a single number. When nothing fits, the first element is undefined and
    // the field becomes null.
    mergeRequest: ({ iid }: { iid: string }) => listOf('pull', { iids: [iid] }).nodes[0],
    mergeRequests: ({ first = 100, after, ...filter }: { first?: number; after?: string }) => {
      // Puts the item added last in front. toReversed makes a copy, and the list is fresh anyway,
      // so the repository keeps its own order.
      const nodes = listOf('pull', filter).nodes.toReversed()
      // The cursor counts the nodes already given. With five nodes, first 2 and after "2", end is
      // 4, the slice holds places 2 and 3, endCursor is "4" and hasNextPage is true.
      const end = Number(after ?? 0) + first
      return { nodes: nodes.slice(end - first, end), pageInfo: { hasNextPage: end < nodes.length, endCursor: String(end) } }
    },
    issues: (filter: object) => listOf('issue', filter),
  }
}

const missing: HostReply = { status: 404, body: { message: '404 Not found' } }
const personOf = (username: string) => ({ id: userIds[username], username, avatar_url: null })

/**
 * The order of the branches matters: each one that returns leaves fewer kinds for those below, and
 * the last part may rely on an existing item.
 */
function answerRest(data: TestHostData, origin: string, { method, path, query, json, user }: HostCall): HostReply {
  // For "v4/projects/3/merge_requests/7/discussions/thread-9/notes" this gives id 3, kind
  // merge_requests, number 7, part discussions and last "thread-9/notes". Without a number,
  // "repository/branches" splits into the kind repository and the part branches.
  const [, id = '', kind, number, part = '', last] =
    /^v4\/projects\/([^/]+)(?:\/([\w/]*?[a-z_]))?(?:\/(\d+))?(?:\/(\w+))?(?:\/(.+))?$/.exec(path) ?? []
  const [, project = '', commit] = /^v4\/projects\/([^/]+)\/repository\/commits\/sha-(\d+)\/statuses$/.exec(path) ?? []
  // The digits in a commit such as sha-7 are taken as the number of its merge request. The request
  // is rewritten to ".../statuses/7" and answered by a second pass through this function, which
  // finds no commit in the new path and so goes on.
  if (commit) return answerRest(data, origin, { method, path: `v4/projects/${project}/statuses/${commit}`, query, json, user, accept: '' })
  // A project can be named by number or by its encoded path: "2" means the second repository and
  // "ada%2Flamp" is decoded and looked up. A number beyond the last repository gives undefined,
  // thus 404.
  const repository = /^\d+$/.test(id) ? [...data.repositories.values()][Number(id) - 1] : data.find(decodeURIComponent(id))
  if (!repository) return missing
  // The whole file path is one encoded segment, so src%2Flamp.ts matches without its slash getting
  // in the way. It is decoded for the lookup, and a ref must be present in the query.
  const [, file = ''] = /\/repository\/files\/([^/]+)\/raw$/.exec(path) ?? []
  const text = query.has('ref') && repository.files?.[decodeURIComponent(file)]
  if (file) return text ? { status: 200, body: text } : missing
  const urlOf = (item: TestItem) => `${origin}/${pathOf(repository)}/-/${section(item)}/${item.number}`
  const describeProject = (found: TestRepository) => {
    return { id: idOf(data, found), path_with_namespace: pathOf(found), web_url: `${origin}/${pathOf(found)}`, default_branch: 'main' }
  }
  // Labels are plain names unless colours are asked for, when each becomes an object. The fields
  // of merge requests are spread in for pulls alone. The head pipeline takes the item's number as
  // its id, which the branch for pipelines below depends on.
  const describe = (item: TestItem, withColors = false) => ({
    iid: item.number,
    title: item.title,
    description: item.body,
    state: stateOf(item),
    web_url: urlOf(item),
    author: personOf(item.author),
    created_at: item.createdAt,
    updated_at: item.updatedAt,
    user_notes_count: item.comments.length,
    assignees: item.assignees.map(personOf),
    labels: withColors ? item.labels.map((name) => ({ name, color: `#${labelColors[name] ?? 'ededed'}` })) : item.labels,
    ...(item.kind === 'pull' && {
      draft: item.isDraft,
      source_branch: item.head,
      target_branch: item.base,
      sha: item.headSha,
      source_project_id: idOf(data, data.find(item.headRepo)!),
      reviewers: item.reviewers.map(personOf),
      detailed_merge_status: mergeStatus[item.mergeState],
      head_pipeline: pipelineOf(item) && {
        id: item.number,
        project_id: idOf(data, repository),
        sha: item.headSha,
        status: pipelineOf(item),
      },
    }),
  })
  // Cuts one page out of a list by the query's per_page and page. With 45 items and the default
  // size of 20 there are three pages, and page 3 slices from 40 and holds five. An empty list
  // still reports one page.
  const page = <Item>(items: readonly Item[]): HostReply => {
    const [size, count] = [Number(query.get('per_page') ?? 20), Number(query.get('page') ?? 1)]
    const headers = { 'x-total-pages': String(Math.max(1, Math.ceil(items.length / size))) }
    return { status: 200, body: items.slice((count - 1) * size, count * size), headers }
  }
  if (!kind)
    return {
      status: 200,
      body: {
        ...describeProject(repository),
        squash_option: 'default_off',
        permissions: { project_access: { access_level: 40 }, group_access: null },
        ...(repository.parent && { forked_from_project: describeProject(data.find(repository.parent)!) }),
      },
    }
  // A missing search becomes the empty text, which every name contains, so the full list is
  // returned. Members are filtered alike below, but by the parameter query.
  const isSearched = (name: string) => name.includes(query.get('search') ?? '')
  if (kind === 'labels') return page(repository.labels.filter(isSearched).map((name) => ({ name, color: `#${labelColors[name]}` })))
  if (kind === 'repository' && part === 'branches') return page(repository.branches.filter(isSearched).map((name) => ({ name })))
  if (kind === 'members')
    return page(
      Object.keys(userIds)
        .filter((name) => name.includes(query.get('query') ?? ''))
        .map(personOf),
    )
  // A hidden repository still answers for itself, its files, labels, branches and members, as
  // those returned above. Moving this line up would take that away; from here on everything is
  // 404.
  if (repository.isHidden) return missing
  // Narrowing by kind first means that a number under "issues" can't reach a merge request.
  const own = repository.items.filter((item) => section(item) === kind)
  // Lists the runs of one merge request that come from a given source, where undefined stands for
  // runs without any. An unknown number gives an empty list.
  const describeRuns = (pull: number, from?: string) => {
    const runs = repository.items.find((item) => item.kind === 'pull' && item.number === pull)?.runs ?? []
    return runs.flatMap((run, index) => {
      // Just success and failure have an entry. A run without a conclusion finds none and is
      // reported as running.
      const status = { success: 'success', failure: 'failed' }[run.conclusion ?? ''] ?? 'running'
      // The id is the run's place among all runs of the item, so it doesn't shift with the source
      // that was asked for.
      return run.from === from
        ? { id: index + 1, name: run.name, stage: 'test', status, target_url: from && 'https://checks.example/1' }
        : []
    })
  }
  if (kind === 'statuses') return page(describeRuns(Number(number), 'outside'))
  if (kind === 'pipelines') {
    // Pipeline 7 belongs to merge request 7 and 1007 is the child pipeline of the same one. This
    // encoding needs the numbers of merge requests to stay below 1000.
    const [isChild, pull] = [Number(number) > 1000, Number(number) % 1000]
    if (part === 'jobs') return page(describeRuns(pull, isChild ? 'child' : undefined))
    // A pipeline with runs marked child answers with one entry pointing downstream to its id plus
    // 1000; asking that id for its jobs then lists those runs. A child never has a further child,
    // so following the links ends.
    const isParent = !isChild && describeRuns(pull, 'child').length > 0
    const child = { id: pull + 1000, project_id: idOf(data, repository), status: 'failed' }
    return page(isParent ? [{ id: 900, name: 'others', stage: 'test', status: 'success', downstream_pipeline: child }] : [])
  }
  // Every job has the same log. The words in it are wrapped in a section marker and terminal
  // colour codes, which a reader must deal with before showing the text.
  if (kind === 'jobs') return { status: 200, body: '\u001B[0Ksection_start:1:x\r\u001B[31mToo dark\u001B[0m\n' }

  if (!number && method === 'GET') {
    // Each test passes when its parameter is absent, so a bare request lists all items of the
    // kind. For the state this is done by the null in the list, as get returns null for a missing
    // name.
    const tests: ((item: TestItem) => boolean)[] = [
      (item) => ['all', null, stateOf(item)].includes(query.get('state')),
      (item) => !query.has('iids[]') || query.getAll('iids[]').includes(String(item.number)),
      (item) => !query.has('source_branch') || query.get('source_branch') === item.head,
      (item) => !query.has('updated_before') || Date.parse(item.updatedAt) <= Date.parse(query.get('updated_before')!),
      (item) => !query.has('author_id') || query.get('author_id') === String(userIds[item.author]),
      (item) => item.title.toLowerCase().includes((query.get('search') ?? '').toLowerCase()),
    ]
    // filter has already made a new array, so sorting it in place leaves the repository's order
    // alone.
    const found = own.filter((item) => tests.every((test) => test(item))).sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
    return page(found.map((item) => describe(item, query.has('with_labels_details'))))
  }
  if (!number) {
    // The project in the path is the source, and the merge request is added to the target. Posting
    // to project 2 with target_project_id 1 stores the item in the first repository, with the
    // second as its headRepo. Without a target both are the same.
    const target = json.target_project_id ? [...data.repositories.values()][Number(json.target_project_id) - 1]! : repository
    // An open item with the same source branch blocks a second one. Closed items don't, so the
    // branch can be proposed again after closing.
    if (target.items.some((item) => item.head === json.source_branch && item.state === 'open')) {
      return { status: 409, body: { message: ['Another open merge request already exists for this source branch'] } }
    }
    const time = new Date().toISOString()
    // Whether the merge request is a draft is read from its title: "Draft: Brighter lamp" is one,
    // in any case of letters, and the prefix stays in the stored title.
    const added = data.addItem(pathOf(target), {
      kind: 'pull',
      title: String(json.title),
      body: String(json.description),
      head: String(json.source_branch),
      base: String(json.target_branch),
      headRepo: pathOf(repository),
      isDraft: /^draft:/i.test(String(json.title)),
      author: user,
      createdAt: time,
      updatedAt: time,
    })
    return { status: 201, body: { iid: added.number, web_url: `${origin}/${pathOf(target)}/-/merge_requests/${added.number}` } }
  }

  // Looks among the items of the requested kind only, and the number from the path must be
  // converted to compare equal.
  const item = own.find((one) => one.number === Number(number))
  if (!item) return missing
  const describeNote = (comment: TestComment) => {
    return {
      id: comment.id,
      body: comment.body,
      author: personOf(comment.author),
      created_at: comment.createdAt,
      system: false,
      resolvable: true,
    }
  }
  // Takes the list that the new comment belongs in, either the item's own or that of a thread, and
  // pushes onto the stored array so that the comment stays.
  const add = (comments: TestComment[]): HostReply => {
    const comment = data.comment(user, String(json.body))
    comments.push(comment)
    return { status: 201, body: describeNote(comment) }
  }
  // "thread-9/notes" gives the thread's id and the word notes, which tells a reply from other
  // requests on the thread. Without anything after the part both are undefined.
  const [threadId, ofThread] = last?.split('/') ?? []
  const thread = item.threads.find((one) => one.id === (last ? threadId : ''))
  switch (`${method} ${part}`.trim()) {
    case 'GET':
      return { status: 200, body: describe(item) }
    case 'PUT':
      // A new title decides anew about the draft: sending "Brighter lamp" for "Draft: Brighter
      // lamp" marks the merge request ready.
      if (json.title) Object.assign(item, { title: json.title, isDraft: /^draft:/i.test(String(json.title)) })
      if (json.state_event) item.state = json.state_event === 'close' ? 'closed' : 'open'
      // Labels come as text separated by commas. With bug on the item, add_labels "ui,help" and
      // remove_labels "bug" leave ui and help. Removal happens only when add_labels is sent as
      // well, for which an empty text is enough.
      if (json.add_labels !== undefined) {
        const listed = (names: unknown) => String(names).split(',').filter(Boolean)
        item.labels = [...item.labels.filter((name) => !listed(json.remove_labels).includes(name)), ...listed(json.add_labels)]
      }
      // Replaces the whole list of reviewers, in the order of userIds. An empty array still counts
      // as given and removes them all.
      if (json.reviewer_ids)
        item.reviewers = Object.keys(userIds).filter((name) => (json.reviewer_ids as number[]).includes(userIds[name]!))
      return { status: 200, body: describe(item) }
    case 'PUT merge':
      // The merge is tied to the commit the caller has seen; a different head gives 409 before
      // anything is changed.
      if (json.sha !== item.headSha) return { status: 409, body: { message: 'SHA does not match HEAD of source branch' } }
      Object.assign(item, { isMerged: true, state: 'closed', closedAt: new Date().toISOString() })
      return { status: 200, body: describe(item) }
    case 'GET notes':
      // Flattens the item's own comments and those of its threads into one list, comments outside
      // threads first.
      return page([...item.comments, ...item.threads.flatMap(({ comments }) => comments)].map(describeNote))
    case 'POST notes':
      return add(item.comments)
    case 'GET discussions':
      // A comment outside any thread is presented as a discussion of its own with a made-up id. It
      // isn't in item.threads, so such an id can't be found for a reply.
      return page([
        ...item.comments.map((comment) => ({ id: `single-${comment.id}`, individual_note: true, notes: [describeNote(comment)] })),
        ...item.threads.map(({ id: key, path: file, line, isResolved, comments }) => ({
          id: key,
          individual_note: false,
          notes: comments.map((comment) => ({
            ...describeNote(comment),
            resolved: isResolved,
            position: file && { new_path: file, new_line: line },
          })),
        })),
      ])
    case 'POST discussions': {
      // One case serves two requests: with a known thread and "notes" after it the comment joins
      // that thread, otherwise a new thread is opened.
      if (thread && ofThread === 'notes') return add(thread.comments)
      const comments: TestComment[] = []
      // The thread holds the very array that add then fills, so the first comment appears in it
      // although the thread was stored while still empty.
      item.threads.push({ id: `thread-${data.nextId()}`, path: null, line: null, isResolved: false, comments })
      return add(comments)
    }
    case 'PUT discussions':
      // The thread named in the path must exist, since nothing here handles an unknown id.
      thread!.isResolved = Boolean(json.resolved)
      return { status: 200, body: {} }
    case 'GET approvals':
      return {
        status: 200,
        body: {
          approved: item.reviews.length > 0,
          approvals_required: 1,
          approved_by: item.reviews.map(({ author, createdAt }) => ({ user: personOf(author), approved_at: createdAt })),
        },
      }
    case 'POST approve':
      if (json.sha !== item.headSha) return { status: 409, body: { message: 'SHA does not match HEAD of source branch' } }
      // One person can approve once; a second attempt gets 401 and adds no review.
      if (item.reviews.some(({ author }) => author === user)) return { status: 401, body: { message: '401 Unauthorized' } }
      // A review is a comment with a verdict and the commit it applies to, here with no text. GET
      // approvals counts it from then on.
      item.reviews.push({ ...data.comment(user, ''), verdict: 'approved', sha: item.headSha })
      return { status: 201, body: {} }
    case 'GET reviewers':
      return page(item.reviewers.map((name) => ({ user: personOf(name), state: 'reviewed', created_at: item.createdAt })))
    case 'GET commits':
      return page([{ id: item.headSha, title: item.title, author_name: 'Ada Quay', committed_date: item.createdAt, web_url: origin }])
    case 'GET raw_diffs':
      return repository.diff ? { status: 200, body: repository.diff } : missing
    case 'GET diffs':
      // Describes one changed file whatever the text of the repository's diff; a null diff merely
      // leaves the file's diff empty.
      return page([
        {
          old_path: 'lamp.ts',
          new_path: 'lamp.ts',
          diff: repository.diff === null ? '' : '@@ -1 +1 @@\n-dark\n+bright\n',
          new_file: false,
          renamed_file: false,
          deleted_file: false,
        },
      ])
    default:
      return missing
  }
}
