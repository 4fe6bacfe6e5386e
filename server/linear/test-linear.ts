/*
 * Imitates Linear on a local port for the tests. One server takes requests for pictures, trades
 * sign-in codes for tokens and answers GraphQL questions, which run through the real graphql
 * library, so a query that doesn't fit the schema fails. The data are plain arrays in memory. The
 * object that startLinear returns is the one the server reads at each request, so a change made by
 * a test counts from the next question on.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buildSchema, graphql } from 'graphql'

// As much of Linear's published interface as this program uses, over the data of a test.

const schema = buildSchema(`
  scalar DateTime
  type Query {
    viewer: User!
    organization: Organization!
    issue(id: String!): Issue!
    issues(filter: IssueFilter, first: Int, after: String, orderBy: PaginationOrderBy): IssueConnection!
    team(id: String!): Team!
    teams(first: Int): TeamConnection!
  }
  type Mutation {
    issueUpdate(id: String!, input: IssueUpdateInput!): Payload!
    commentCreate(input: CommentCreateInput!): Payload!
  }
  type Payload { success: Boolean! }
  input IssueUpdateInput { stateId: String }
  input CommentCreateInput { issueId: String body: String }
  enum PaginationOrderBy { createdAt updatedAt }
  input StringComparator { eq: String eqIgnoreCase: String in: [String!] nin: [String!] containsIgnoreCase: String }
  input NumberComparator { eq: Float }
  input IdComparator { eq: ID }
  input BooleanComparator { eq: Boolean }
  input ContentComparator { contains: String }
  input StateFilter { type: StringComparator }
  input UserFilter { isMe: BooleanComparator null: Boolean }
  input TeamFilter { id: IdComparator key: StringComparator }
  input IssueFilter {
    state: StateFilter assignee: UserFilter priority: NumberComparator team: TeamFilter number: NumberComparator
    title: StringComparator searchableContent: ContentComparator or: [IssueFilter!]
  }
  type PageInfo { hasNextPage: Boolean! endCursor: String }
  type User { displayName: String! email: String! avatarUrl: String }
  type Organization { id: ID! name: String! urlKey: String! }
  type Team { id: ID! key: String! name: String! states(first: Int): StateConnection! }
  type TeamConnection { nodes: [Team!]! }
  type State { id: ID! name: String! type: String! position: Float! }
  type StateConnection { nodes: [State!]! }
  type Label { name: String! color: String! }
  type LabelConnection { nodes: [Label!]! }
  type Comment { id: ID! body: String! createdAt: DateTime! url: String! user: User }
  type CommentConnection { nodes: [Comment!]! }
  type IssueConnection { nodes: [Issue!]! pageInfo: PageInfo! }
  type Issue {
    id: ID! identifier: String! title: String! url: String! updatedAt: DateTime! priority: Float! description: String
    state: State! assignee: User team: Team! labels(first: Int): LabelConnection! parent: Issue
    children(first: Int): IssueConnection! comments(first: Int): CommentConnection!
  }
`)

/** The picture behind every address of one. */
const lamp = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><rect width="40" height="40"/></svg>'

/**
 * An issue as the tests write it. The answers to GraphQL questions are made from it anew each
 * time.
 */
export type TestIssue = {
  /**
   * Counted from 1 within a workspace. Number 1 answers both to ENG-1 and to issue-1.
   */
  number: number
  title: string
  /**
   * The type of the state, such as 'started', and not its name or id.
   */
  state: string
  /**
   * 0 unless a test says otherwise; the tests look for 1 as urgent.
   */
  priority: number
  /**
   * The display name. 'ada' is the person who asks, whichever token is used.
   */
  assignee: string | null
  /**
   * The number of the issue above this one in the same workspace.
   */
  parent: number | null
  /**
   * The texts alone, the oldest first.
   */
  comments: string[]
}

const states = ['Backlog backlog', 'Todo unstarted', 'In Progress started', 'Done completed', 'Canceled canceled'].map((text, position) => {
  // The name may have spaces, so the split is at the last one: 'In Progress started' gives 'In
  // Progress' and 'started'.
  const [, name = '', type = ''] = /^(.+) (\w+)$/.exec(text) ?? []
  // Linear has them in the order in which they were made.
  return { id: `state-${type}`, name, type, position: 10 - position }
})

/** Workspaces by the token that opens each: "token-north" is that of the first. */
export async function startLinear() {
  // Made anew at every start, so issues from one test don't show up in the next.
  const workspaces: Record<string, { id: string; name: string; issues: TestIssue[] }> = {
    'token-north': { id: 'north', name: 'Northwind', issues: [] },
    'token-sun': { id: 'sun', name: 'Sundial', issues: [] },
  }
  const service = {
    address: '',
    workspaces,
    refusedTokens: new Set<string>(),
    /** Linear takes no more questions. */
    isBusy: false,
    /** What the sign-in page gives for this proof. */
    codes: new Map<string, { token: string; challenge: string }>(),
    // Fills in whatever the test leaves out: the third issue becomes number 3 with the title
    // 'Issue 3'. The returned object is the stored one, so a test can later read the comments that
    // arrived on it. The token has to be one of those above.
    add(token: string, issue: Partial<TestIssue> = {}): TestIssue {
      const { issues } = workspaces[token]!
      const added = {
        number: issues.length + 1,
        title: `Issue ${issues.length + 1}`,
        state: 'unstarted',
        priority: 0,
        assignee: null,
        parent: null,
        comments: [],
        ...issue,
      }
      issues.push(added)
      return added
    },
    async close() {
      // Closing alone would wait for connections that are kept alive, so these are cut off as
      // well. The event comes on a later tick, so it isn't missed by listening for it last.
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }

  async function answerQuestion(token: string, { query, variables }: { query: string; variables: Record<string, unknown> }) {
    // A refused token is treated like an unknown one, while the issues of its workspace stay in
    // place.
    const workspace = service.refusedTokens.has(token) ? undefined : workspaces[token]
    // Refusals have the form of GraphQL errors, with the reason as a code in the extensions.
    const refuse = (message: string, code: string) => ({ status: 400, body: { errors: [{ message, extensions: { code } }] } })
    if (!workspace) return refuse('Authentication required', 'AUTHENTICATION_ERROR')
    if (service.isBusy) return refuse('Rate limit exceeded', 'RATELIMITED')
    // Takes ENG-2 in any case, as people type it, but the inner id issue-2 only as written. What
    // it throws becomes an error in the GraphQL answer.
    const find = (id: string) => {
      const issue = workspace.issues.find(({ number }) =>
        [`ENG-${number}`, `issue-${number}`].includes(id.toUpperCase().startsWith('ENG') ? id.toUpperCase() : id),
      )
      if (!issue) throw new Error('Entity not found: Issue')
      return issue
    }
    const team = { id: 'team', key: 'ENG', name: 'Engineering', states: { nodes: states } }
    const personOf = (displayName: string) => ({ displayName, email: `${displayName}@example.com`, avatarUrl: null })
    // The cursor is simply the number of issues passed so far. Of 40 issues with first 30, the
    // first page ends with cursor '30' and has a next one; after 30 come the last 10, and 40 > 60
    // is false.
    const connect = (issues: TestIssue[], first = 50, after = 0) => ({
      nodes: issues.slice(after, after + first).map(describe),
      pageInfo: { hasNextPage: issues.length > after + first, endCursor: String(after + first) },
    })
    const describe = (issue: TestIssue): Record<string, unknown> => ({
      id: `issue-${issue.number}`,
      identifier: `ENG-${issue.number}`,
      title: issue.title,
      url: `https://linear.app/${workspace.id}/issue/ENG-${issue.number}`,
      updatedAt: '2026-01-01T00:00:00Z',
      priority: issue.priority,
      description: 'About lamps.',
      team,
      labels: { nodes: [{ name: 'bug', color: '#d73a4a' }] },
      state: states.find(({ type }) => type === issue.state),
      assignee: issue.assignee && personOf(issue.assignee),
      // A function, which graphql calls only when the field is asked for. As plain values, parent
      // and children would describe each other without end.
      parent: () => (issue.parent ? describe(find(`ENG-${issue.parent}`)) : null),
      // The library hands the arguments of the field to such a function as its first parameter.
      children: ({ first }: { first: number }) =>
        connect(
          workspace.issues.filter(({ parent }) => parent === issue.number),
          first,
        ),
      comments: {
        nodes: issue.comments.map((body, index) => ({
          id: String(index),
          body,
          createdAt: '2026-01-01T00:00:00Z',
          url: '',
          user: personOf('ada'),
        })),
      },
    })
    // Errors thrown below don't reject this promise; the library collects them next to the data.
    const { data, errors } = await graphql({
      schema,
      source: query,
      variableValues: variables,
      rootValue: {
        viewer: personOf('ada'),
        organization: { id: workspace.id, name: workspace.name, urlKey: workspace.id },
        // The schema doesn't allow null here, so an issue that isn't found leaves the whole answer
        // without data.
        issue: ({ id }: { id: string }) => describe(find(id)),
        team,
        teams: { nodes: [team] },
        // Filters first and cuts the page afterwards, so the cursor counts matching issues only.
        // The question has to bring a filter. The order is that of adding, whatever order was
        // asked for.
        issues: ({ filter, first, after }: { filter: Filter; first: number; after?: string }) =>
          connect(
            workspace.issues.filter((issue) => fits(issue, filter)),
            first,
            Number(after ?? 0),
          ),
        issueUpdate: ({ id, input }: { id: string; input: { stateId: string } }) => {
          // Translates the id, such as 'state-started', back to the type that the issue keeps. The
          // issue itself is changed, so the next question sees it.
          find(id).state = states.find((state) => state.id === input.stateId)!.type
          return { success: true }
        },
        commentCreate: ({ input }: { input: { issueId: string; body: string } }) => {
          // Lands in the very array that the test holds through its issue.
          find(input.issueId).comments.push(input.body)
          return { success: true }
        },
      },
    })
    // Only an answer without any data counts as failed. One with some data and some errors goes
    // out with 200.
    return {
      status: errors && !data ? 400 : 200,
      body: { data, ...(errors && { errors: errors.map(({ message }) => ({ message, extensions: {} })) }) },
    }
  }

  function giveToken(form: URLSearchParams) {
    const grant = service.codes.get(form.get('code') ?? '')
    // The proof key of OAuth: the SHA-256 of the verifier in base64url has to equal the challenge
    // that was sent at the start. A wrong verifier gets the same answer as an unknown code.
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url')
    if (!grant || grant.challenge !== proof) return { status: 400, body: { error: 'invalid_grant' } }
    return { status: 200, body: { access_token: grant.token } }
  }

  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    // The body has to be complete before it can be read as a form or as JSON.
    for await (const chunk of request) chunks.push(chunk as Buffer)
    const content = Buffer.concat(chunks).toString()
    // A token sent bare and one sent as Bearer come out the same.
    const token = (request.headers.authorization ?? '').replace('Bearer ', '')
    if (request.url?.startsWith('/uploads.linear.app/')) {
      // The host of the picture stands as the first part of the path. Any known token opens any
      // picture here.
      const isMember = workspaces[token] !== undefined
      response.writeHead(isMember ? 200 : 401, { 'content-type': isMember ? 'image/svg+xml' : 'text/plain' }).end(isMember ? lamp : '')
      return
    }
    // Servers of other tests look for pages at every port of the machine.
    if (request.method !== 'POST') return void response.writeHead(404).end()
    // The token address gets a form, every other POST is taken for a GraphQL question in JSON.
    const { status, body } = request.url?.endsWith('/oauth/token')
      ? giveToken(new URLSearchParams(content))
      : await answerQuestion(token, JSON.parse(content))
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  })
  // Port 0 lets the system pick a free one, so several test files can run at once. The port can be
  // read only after the server listens, which is why the address is filled in last.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  service.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return service
}

type Text = { eqIgnoreCase?: string; in?: string[]; nin?: string[]; eq?: string; containsIgnoreCase?: string }
/**
 * The conditions that can narrow a list, in the shape that the schema gives them.
 */
type Filter = {
  state?: { type: Text }
  /**
   * For isMe its presence is what counts, while null has to be true to ask for issues without an
   * assignee.
   */
  assignee?: { isMe?: object; null?: boolean }
  priority?: { eq: number }
  number?: { eq: number }
  title?: Text
  /**
   * Complete filters of their own, of which one has to fit.
   */
  or?: Filter[]
  searchableContent?: object
}

/**
 * Each line is true if its condition is missing or met, and all of them have to be true. No issue
 * matches a condition on its content, so an alternative of title 'lam' or content finds Lamp by
 * its title alone, although every description speaks of lamps.
 */
function fits(issue: TestIssue, { state, assignee, priority, number, title, or, searchableContent }: Filter): boolean {
  return [
    !state?.type.in || state.type.in.includes(issue.state),
    !state?.type.nin?.includes(issue.state),
    !state?.type.eq || state.type.eq === issue.state,
    !assignee?.isMe || issue.assignee === 'ada',
    !assignee?.null || issue.assignee === null,
    !priority || priority.eq === issue.priority,
    !number || number.eq === issue.number,
    !title?.containsIgnoreCase || issue.title.toLowerCase().includes(title.containsIgnoreCase.toLowerCase()),
    !searchableContent,
    !or || or.some((one) => fits(issue, one)),
  ].every(Boolean)
}
