import { z } from 'zod'

// Linear: the calls below /api/linear. The identifiers of issues, such as "ENG-12", are different things in different workspaces, so
// every call about issues names the one it means.

/** Where the pictures lie that people put into issues. Only members of the workspace may see them. */
export const linearPictures = 'https://uploads.linear.app'

const workspaceId = z.string().min(1)

// ---- accounts

export const linearWorkspaceSchema = z.object({
  id: workspaceId,
  name: z.string(),
  /** Stands in the addresses of its issues. */
  urlKey: z.string(),
  /** The one that the board shows. */
  current: z.boolean(),
  /** "invalid": Linear takes the sign-in no more. */
  status: z.enum(['valid', 'invalid']),
  user: z.object({ name: z.string(), email: z.string().optional(), avatarUrl: z.string().optional() }),
})
export type LinearWorkspace = z.output<typeof linearWorkspaceSchema>

/** GET /auth/status, and the answer of POST /auth/token `{ token }`, POST /auth/activate and DELETE /auth, both `{ workspaceId }`. */
export const linearStatusSchema = z.object({
  workspaces: z.array(linearWorkspaceSchema),
  /** "browser": Linear's own page asks for leave. "token": a key that the user makes there. */
  methods: z.array(z.enum(['browser', 'token'])),
  /** Why Linear could not be asked, in a sentence for the user. What is known stays. */
  problem: z.string().optional(),
})
export type LinearStatus = z.output<typeof linearStatusSchema>

export const linearTokenSchema = z.object({ token: z.string().trim().min(1) })
export const linearWorkspaceRequestSchema = z.object({ workspaceId })

/** POST /auth/start `{ origin }`, that of the page. After that POST /auth/complete `{ flowId }` tells how it went: a `DeviceResult`. */
export const linearSignInSchema = z.object({ flowId: z.string(), authorizationUrl: z.string() })

// ---- issues

export const linearStateSchema = z.object({
  id: z.string(),
  name: z.string(),
  type: z.enum(['triage', 'backlog', 'unstarted', 'started', 'completed', 'canceled', 'duplicate']).catch('unstarted'),
})
export type LinearState = z.output<typeof linearStateSchema>

const linearPersonSchema = z.object({ displayName: z.string(), avatarUrl: z.string().optional() })

const summaryFields = {
  id: z.string(),
  identifier: z.string(),
  title: z.string(),
  url: z.string(),
  updatedAt: z.string(),
  state: linearStateSchema,
  /** 0: none. 1: urgent, down to 4: low. */
  priority: z.number(),
  assignee: linearPersonSchema.nullable(),
  team: z.object({ id: z.string(), key: z.string(), name: z.string() }),
  labels: z.array(z.object({ name: z.string(), color: z.string() })),
}
export const linearIssueSummarySchema = z.object({
  ...summaryFields,
  parent: z.object({ identifier: z.string(), title: z.string() }).nullable(),
  /** `more`: there are others that were not counted. */
  subIssueProgress: z.object({ done: z.number(), total: z.number(), more: z.boolean() }),
})
export type LinearIssueSummary = z.output<typeof linearIssueSummarySchema>

export const linearIssueSchema = linearIssueSummarySchema.extend({
  description: z.string(),
  comments: z.array(
    z.object({ id: z.string(), body: z.string(), createdAt: z.string(), url: z.string(), user: linearPersonSchema.nullable() }),
  ),
  subIssues: z.array(z.object(summaryFields)),
})
export type LinearIssue = z.output<typeof linearIssueSchema>

/** GET /issues. A `query` also finds an identifier. */
export const linearQuerySchema = z.object({
  workspaceId,
  query: z.string().default(''),
  cursor: z.string().optional(),
  status: z.enum(['open', 'backlog', 'started', 'completed', 'canceled', 'all']).default('open'),
  assignee: z.enum(['any', 'me', 'unassigned']).default('any'),
  priority: z.enum(['all', 'urgent', 'high', 'medium', 'low', 'none']).default('all'),
  teamId: z.string().optional(),
})
export type LinearQuery = z.input<typeof linearQuerySchema>

export const linearPageSchema = z.object({ issues: z.array(linearIssueSummarySchema), cursor: z.string().nullable() })

/** GET /issue with `id`, an id or an identifier, and `workspaceId` or the `urlKey` of an issue's address. */
export const linearIssueQuerySchema = z.object({
  id: z.string().min(1),
  workspaceId: workspaceId.optional(),
  urlKey: z.string().optional(),
})
export const linearIssueAnswerSchema = z.object({ workspaceId, issue: linearIssueSchema })

/** GET /states with `workspaceId` and `teamId`, in the order of the team's workflow. */
export const linearStatesSchema = z.object({ states: z.array(linearStateSchema) })

/** POST /issue-state answers the issue as it is then, as GET /issue does. */
export const linearStateChangeSchema = z.object({ workspaceId, id: z.string().min(1), stateId: z.string().min(1) })

// ---- which project a team works on

/** GET /mapping with `workspaceId` */
export const linearMappingSchema = z.object({
  /** For teams without one of their own. */
  defaultProjectPath: z.string().nullable(),
  teams: z.array(z.object({ id: z.string(), key: z.string(), name: z.string(), projectPath: z.string().nullable() })),
})
export type LinearMapping = z.output<typeof linearMappingSchema>

/** PUT /mapping changes one row. Without a team it is the default. */
export const linearMappingChangeSchema = z.object({ workspaceId, teamId: z.string().optional(), projectPath: z.string().nullable() })

// ---- sessions that work on issues

/** GET and PUT /preferences. Whether an issue gets a comment when a session begins to work on it: colleagues read that, so it is off at first. */
export const linearPreferencesSchema = z.object({ sessionComments: z.boolean() })

/** POST /session-started: comments on the issue once a session, if that is wanted. */
export const linearSessionSchema = z.object({
  workspaceId,
  identifier: z.string().min(1),
  sessionId: z.string().min(1),
  /** Where the session can be looked at. Missing: nowhere that others could open. */
  url: z.url({ protocol: /^https?$/ }).optional(),
})
