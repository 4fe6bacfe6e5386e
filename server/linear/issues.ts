/*
 * Reads and changes Linear issues through `workspaces.ask`, which takes a GraphQL text, its
 * variables and the form of the answer. Field lists and forms come in pairs that have to change
 * together: a field missing from the form is dropped, and one that the form demands but the query
 * omits makes the answer fail. Both grow in steps, from plain to summary to detail. The forms also
 * reshape the answers, so the functions mostly pass on what they get.
 */
import { z } from 'zod'
import {
  linearStateSchema,
  type LinearIssue,
  type LinearIssueSummary,
  type linearPageSchema,
  type linearQuerySchema,
  type LinearState,
} from '../../src/contract/linear'
import type { LinearWorkspaces } from './workspaces'

/**
 * Nobody, whether null or left out, becomes null. An empty or missing picture address leaves out
 * the key altogether.
 */
const person = z
  .object({ displayName: z.string(), avatarUrl: z.string().nullish() })
  .nullish()
  .transform((found) => (found ? { displayName: found.displayName, ...(found.avatarUrl && { avatarUrl: found.avatarUrl }) } : null))

const plainFields = `id identifier title url updatedAt priority state { id name type } assignee { displayName avatarUrl }
  team { id key name } labels(first: 20) { nodes { name color } }`
/**
 * An issue with 45 children counts as a total of 30 with `more` set, so the numbers are a lower
 * bound then.
 */
const mostCounted = 30
const summaryFields = `${plainFields} parent { identifier title }
  children(first: ${mostCounted}) { nodes { state { type } } pageInfo { hasNextPage } }`

/**
 * A bare object rather than a schema, so that it can be spread into the summary and also stand
 * alone for sub-issues. Colors lose their "#": "#ff0000" becomes "ff0000".
 */
const plainForm = {
  id: z.string(),
  identifier: z.string(),
  title: z.string(),
  url: z.string(),
  updatedAt: z.string(),
  priority: z.number(),
  state: linearStateSchema,
  assignee: person,
  team: z.object({ id: z.string(), key: z.string(), name: z.string() }),
  labels: z
    .object({ nodes: z.array(z.object({ name: z.string(), color: z.string() })) })
    .transform(({ nodes }) => nodes.map(({ name, color }) => ({ name, color: color.replace('#', '') }))),
}
/**
 * The same three types that the `open` filter leaves out; the two lists have to agree.
 */
const isDone = (type: string) => ['completed', 'canceled', 'duplicate'].includes(type)
/**
 * Children of the types completed, started and canceled give 2 done of 3.
 */
const summaryForm = z
  .object({
    ...plainForm,
    parent: z.object({ identifier: z.string(), title: z.string() }).nullish(),
    children: z.object({
      nodes: z.array(z.object({ state: z.object({ type: z.string() }) })),
      pageInfo: z.object({ hasNextPage: z.boolean() }),
    }),
  })
  .transform(({ children, parent, ...issue }): LinearIssueSummary => ({
    ...issue,
    parent: parent ?? null,
    subIssueProgress: {
      done: children.nodes.filter(({ state }) => isDone(state.type)).length,
      total: children.nodes.length,
      more: children.pageInfo.hasNextPage,
    },
  }))

/**
 * A status without an entry here gives undefined, which sets no condition. The same goes for the
 * two tables below.
 */
const states: Record<string, object | undefined> = {
  open: { type: { nin: ['completed', 'canceled', 'duplicate'] } },
  backlog: { type: { in: ['triage', 'backlog'] } },
  started: { type: { eq: 'started' } },
  completed: { type: { eq: 'completed' } },
  canceled: { type: { in: ['canceled', 'duplicate'] } },
}
const assignees: Record<string, object | undefined> = { me: { isMe: { eq: true } }, unassigned: { null: true } }
const priorities: Record<string, number | undefined> = { none: 0, urgent: 1, high: 2, medium: 3, low: 4 }

type Query = z.output<typeof linearQuerySchema>

export async function listIssues(workspaces: LinearWorkspaces, query: Query): Promise<z.output<typeof linearPageSchema>> {
  const words = query.query.trim()
  // "eng-12" gives the key "eng" and the number "12", and the other filters are then ignored. "eng
  // 12" doesn't fit and is searched for as words.
  const [, key, number] = /^([a-z][a-z\d]*)-(\d+)$/i.exec(words) ?? []
  // Compared with undefined further down, because 0 is a real priority to filter by.
  const priority = priorities[query.priority]
  // An identifier names one issue, whatever its state.
  const filter = key
    ? { team: { key: { eqIgnoreCase: key } }, number: { eq: Number(number) } }
    : {
        state: states[query.status],
        assignee: assignees[query.assignee],
        priority: priority === undefined ? undefined : { eq: priority },
        team: query.teamId ? { id: { eq: query.teamId } } : undefined,
        or: words ? [{ title: { containsIgnoreCase: words } }, { searchableContent: { contains: words } }] : undefined,
      }
  // What the user typed travels in the variables and can't change the query; only constants are
  // put into its text.
  const { issues } = await workspaces.ask(
    query.workspaceId,
    `query ($filter: IssueFilter, $after: String) {
    issues(filter: $filter, first: 30, after: $after, orderBy: updatedAt) { pageInfo { hasNextPage endCursor } nodes { ${summaryFields} } }
  }`,
    { filter, after: query.cursor ?? null },
    z.object({
      issues: z.object({
        pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullish() }),
        nodes: z.array(summaryForm),
      }),
    }),
  )
  // A last page may have an end cursor too, so `hasNextPage` decides. Null tells the caller to
  // stop.
  return { issues: issues.nodes, cursor: issues.pageInfo.hasNextPage ? (issues.pageInfo.endCursor ?? null) : null }
}

/**
 * `children` is asked for a second time with other arguments, which GraphQL allows only under
 * another name, hence `subIssues`.
 */
const detailFields = `${summaryFields} description
  comments(first: 100) { nodes { id body createdAt url user { displayName avatarUrl } } }
  subIssues: children(first: 50) { nodes { ${plainFields} } }`
const comment = z.object({ id: z.string(), body: z.string(), createdAt: z.string(), url: z.string(), user: person })
/**
 * The summary ends in a transform and can't be extended, so both forms read the same answer and
 * their results are merged. They must not give different values for the same key. Comments are
 * ordered by `createdAt` as text, which needs times that are all written alike.
 */
const detailForm = z.intersection(
  summaryForm,
  z.object({
    description: z
      .string()
      .nullish()
      .transform((text) => text ?? ''),
    comments: z
      .object({ nodes: z.array(comment) })
      .transform(({ nodes }) => nodes.toSorted((one, other) => one.createdAt.localeCompare(other.createdAt))),
    subIssues: z.object({ nodes: z.array(z.object(plainForm)) }).transform(({ nodes }) => nodes),
  }),
)

/** `id`: an id, or an identifier such as "ENG-12". */
export async function readIssue(workspaces: LinearWorkspaces, workspaceId: string, id: string): Promise<LinearIssue> {
  const { issue } = await workspaces.ask(
    workspaceId,
    `query ($id: String!) { issue(id: $id) { ${detailFields} } }`,
    { id },
    z.object({ issue: detailForm }),
  )
  return issue
}

/**
 * The order in which states are listed. A type that is missing here gets the index -1 and comes
 * before all others.
 */
const workflow = ['triage', 'backlog', 'unstarted', 'started', 'completed', 'canceled', 'duplicate']

export async function listStates(workspaces: LinearWorkspaces, workspaceId: string, teamId: string): Promise<LinearState[]> {
  const { team } = await workspaces.ask(
    workspaceId,
    'query ($id: String!) { team(id: $id) { states(first: 100) { nodes { id name type position } } } }',
    { id: teamId },
    z.object({
      team: z.object({ states: z.object({ nodes: z.array(linearStateSchema.extend({ position: z.number() })) }) }),
    }),
  )
  // The position counts only within a type: a backlog state at position 9 still comes before a
  // started one at 5, as 1 is less than 3.
  const ordered = team.states.nodes.toSorted(
    (one, other) => workflow.indexOf(one.type) - workflow.indexOf(other.type) || one.position - other.position,
  )
  return ordered.map(({ id, name, type }) => ({ id, name, type }))
}

export async function setState(
  workspaces: LinearWorkspaces,
  workspaceId: string,
  { id, stateId }: { id: string; stateId: string },
): Promise<LinearIssue> {
  // The form accepts only `success: true`, so a change that Linear did not make fails instead of
  // passing as done.
  await workspaces.ask(
    workspaceId,
    'mutation ($id: String!, $stateId: String!) { issueUpdate(id: $id, input: { stateId: $stateId }) { success } }',
    { id, stateId },
    z.object({
      issueUpdate: z.object({ success: z.literal(true) }),
    }),
  )
  // The mutation returns no issue, so it is read afresh. If this reading fails, the state has been
  // changed all the same.
  return readIssue(workspaces, workspaceId, id)
}

export async function listTeams(workspaces: LinearWorkspaces, workspaceId: string): Promise<{ id: string; key: string; name: string }[]> {
  // Asks for one page only; teams beyond the first 250 are not listed.
  const { teams } = await workspaces.ask(
    workspaceId,
    'query { teams(first: 250) { nodes { id key name } } }',
    {},
    z.object({
      teams: z.object({ nodes: z.array(z.object({ id: z.string(), key: z.string(), name: z.string() })) }),
    }),
  )
  return teams.nodes.toSorted((one, other) => one.key.localeCompare(other.key))
}

export async function addComment(workspaces: LinearWorkspaces, workspaceId: string, issueId: string, body: string): Promise<void> {
  // Gives nothing back: whoever wants to show the new comment has to read the issue again.
  await workspaces.ask(
    workspaceId,
    'mutation ($issueId: String!, $body: String!) { commentCreate(input: { issueId: $issueId, body: $body }) { success } }',
    { issueId, body },
    z.object({
      commentCreate: z.object({ success: z.literal(true) }),
    }),
  )
}
