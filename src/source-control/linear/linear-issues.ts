import {
  linearIssueAnswerSchema,
  linearMappingSchema,
  linearPageSchema,
  linearStatesSchema,
  type LinearIssue,
  type LinearIssueSummary,
  type LinearMapping,
  type LinearQuery,
  type LinearState,
} from '../../contract/linear'
import { callServer } from '../../runtime/call-server'
import { createLoadCache } from '../data/load-cache'
import { createPagedLists } from '../data/paged-lists'

// Issues of Linear. Each question names the workspace that it means.

export type LinearFilter = Required<Pick<LinearQuery, 'status' | 'assignee' | 'priority'>> & { teamId?: string }
type ListQuestion = { workspaceId: string; filter: LinearFilter; query: string }

const failure = 'Failed to ask Linear'

/** Each workspace counts its issues by itself: another one's "ENG-12" is another issue. */
export type PlacedIssue = LinearIssueSummary & { workspaceId: string }

export const keyOfIssue = ({ workspaceId, identifier }: Pick<PlacedIssue, 'workspaceId' | 'identifier'>) => `${workspaceId} ${identifier}`

export const useLinearIssues = createPagedLists<ListQuestion, PlacedIssue>(async ({ workspaceId, filter, query }, { cursor }) => {
  const page = await callServer('/api/linear/issues', linearPageSchema, { query: { workspaceId, ...filter, query, cursor } })
  return { items: page.issues.map((issue) => ({ ...issue, workspaceId })), cursor: page.cursor }
}, keyOfIssue)

/** `id` may be an identifier. */
export async function readLinearIssue(workspaceId: string, id: string): Promise<LinearIssue> {
  return (await callServer('/api/linear/issue', linearIssueAnswerSchema, { query: { workspaceId, id } })).issue
}

type IssueQuestion = { workspaceId: string; identifier: string }

const details = createLoadCache<IssueQuestion, LinearIssue>(({ workspaceId, identifier }) => readLinearIssue(workspaceId, identifier), {
  isBrowsed: true,
})
export const useLinearIssue = details.useLoaded

/** Rejects with a sentence for the user. */
export async function loadLinearIssue(question: IssueQuestion): Promise<LinearIssue> {
  await details.load(question)
  const { value, failure: problem = failure } = details.get(question) ?? {}
  if (!value) throw new Error(problem)
  return value
}

/** In the order of the team's workflow. */
export const useLinearStates = createLoadCache<{ workspaceId: string; teamId: string }, LinearState[]>(async (query) => {
  return (await callServer('/api/linear/states', linearStatesSchema, { query })).states
}).useLoaded

/** Rejects with a sentence for the user. */
export async function setLinearState(question: IssueQuestion, id: string, stateId: string): Promise<void> {
  const body = { workspaceId: question.workspaceId, id, stateId }
  const { issue } = await callServer('/api/linear/issue-state', linearIssueAnswerSchema, { method: 'POST', body })
  await details.change(question, async () => issue)
}

const mappings = createLoadCache<{ workspaceId: string }, LinearMapping>((query) =>
  callServer('/api/linear/mapping', linearMappingSchema, { query }),
)
/** The teams of a workspace, and in which project agents work on their issues. */
export const useLinearMapping = mappings.useLoaded

/** Without a team it is that of all teams without one of their own. Rejects with a sentence for the user. */
export async function setTeamProject(workspaceId: string, teamId: string | undefined, projectPath: string | null): Promise<void> {
  const mapping = await callServer('/api/linear/mapping', linearMappingSchema, {
    method: 'PUT',
    body: { workspaceId, teamId, projectPath },
  })
  await mappings.change({ workspaceId }, async () => mapping)
}
