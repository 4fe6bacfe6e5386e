import type { FormInfo, PermissionRequest, SessionInfo } from '@opencode/client'
import { z } from 'zod'
import type { TrackedItem } from './trackers'

// What the server keeps about OpenCode's sessions.

/** An object that is passed on as it is; its keys are not looked at here. */
const objectAs = <Form>() => z.custom<Form>((value) => typeof value === 'object' && value !== null && !Array.isArray(value))
const metadata = objectAs<Record<string, unknown>>()

// ---- state

const activity = z.enum(['busy', 'retry', 'idle'])
export type SessionActivity = z.output<typeof activity>

/** A page of the agent that waits for the user's answer; `id` is the id of the tool call that shows it. */
const pageNotice = z.object({ id: z.string(), sessionID: z.string(), title: z.string().optional(), directory: z.string().optional() })
export type PageNotice = z.output<typeof pageNotice>

const pendingRequests = z.object({
  permissions: z.array(objectAs<PermissionRequest>()),
  forms: z.array(objectAs<FormInfo>()),
  pages: z.array(pageNotice),
})
export type PendingRequests = z.output<typeof pendingRequests>

/** GET /api/sessions/status, by session id. `lastUpdateAt` moves with every sign of life; both times are the server's. */
export const sessionStatuses = z.object({
  serverTime: z.number(),
  sessions: z.record(z.string(), z.object({ status: activity, lastUpdateAt: z.number() })),
  pending: z.record(z.string(), pendingRequests),
})
export type SessionStatuses = z.output<typeof sessionStatuses>

// ---- metadata

/**
 * POST /api/morvalen/sessions/{id}/metadata: objects merge key by key, null removes a key, all else replaces. `goalId`: of the goal that
 * the patch is for. When the session has another one by now, or none, the answer is 409 with the code "CHANGED".
 */
export const metadataPatch = z.object({ patch: metadata, goalId: z.string().optional() })
export const metadataAnswer = z.object({ metadata })

/** The application's own part of a session's metadata. A missing key means none, no or null. */
export type MorvalenMetadata = {
  kind?: 'review' | 'btw' | 'scheduled'
  /** On a scheduled run: its task. */
  taskId?: string
  /** On a review or side conversation: the session it belongs to. */
  originalSessionID?: string
  reviewSessionID?: string
  btwSessionID?: string
  /** On a side conversation: the message behind which it branched off. */
  btwBoundaryMessageID?: string | null
  /** This ordinary session began as a side conversation. */
  btwPromoted?: true
  pinned?: true
  project_context_pins?: { notes: string[]; plans: string[] }
  context_obligatory_messages?: { id: string; createdAt: number; role: 'user' | 'assistant' }[]
  work?: { state: 'open'; openedAt: number; openedBy: 'user' } | { state: 'done'; doneAt: number; openedAt?: number; openedBy?: 'user' }
  /** Written by the server after a finished turn; counts while it is not older than the session's last idle time. */
  assist?: { recap: string; suggestion: string; forMessageID: string; generatedAt: number }
  verdict?: { done: boolean; review: boolean; forMessageID: string; generatedAt: number }
  multirun?: MultirunMetadata
  goal?: GoalMetadata
  /** The issues and pull requests that its messages have taken along, by address. Written by the server. */
  linkedWork?: Record<string, LinkedWork>
}

export type LinkedWork = {
  kind: 'issue' | 'pull' | 'linear'
  /** "#12", "!12" or "ENG-12" */
  label: string
  title: string
  /** The first one that took it along. Empty: it belongs to the session as a whole. */
  messageID: string
  /** The session began with it, also where that was in the one that it was forked from. */
  isBeginning?: true
  /** The one that it comes from. */
  extensionId?: string
  /** What that one wants to find again. */
  data?: unknown
  /** What to ask its host for; missing where nobody can be asked. */
  item?: TrackedItem
}

export type MultirunMetadata = {
  version: 1
  /** Any other id than the session's own: a fork, and no member of the group. */
  sessionID: string | null
  group: { kind: 'id'; id: string } | { kind: 'legacy'; scope: string }
  groupSlug: string
  providerID: string
  modelID: string
  role: 'run' | 'fusion'
  runGroup?: string
  index?: number
  title?: string
  /** The attempt's worktree was made for it alone, and goes when another attempt is kept. */
  hasOwnWorktree?: true
  /** Of an ordinary chat beside which others were asked: the prompt whose answers are compared. */
  promptId?: string
  autoFusion?: { providerID: string; modelID: string; launcherId: string; variant?: string; agent?: string }
}

/** Of a goal, in characters. */
export const longestObjective = 8_000

export type GoalMetadata = {
  id: string
  /** Empty when the server keeps the text in a file of its own. */
  objective: string
  objectiveFile: boolean
  status: 'active' | 'paused' | 'blocked' | 'budgetLimited' | 'complete'
  /** A sentence, or one of "aborted", "reverted", "archived", "resumed" and "paused in fork". */
  statusReason: string
  /** Tested between turns: a single one may use much more. */
  tokenBudget: number | null
  tokensUsed: number
  turnsUsed: number
  blockedStreak: number
  /** What the checker said last. */
  note: string
  /** The objective is this plan, however long it is. */
  plan?: { projectId: string; planId: string }
  /** The objective is this message, however long it is. */
  promptId?: string
  /** How many turns it had had when it was taken up again. */
  turnsBefore?: number
  evaluationProviderID?: string
  evaluationModelID?: string
  lastAccountedMessageID: string
  createdAt: number
  updatedAt: number
}

// ---- archive

const sessionIds = z.array(z.string().min(1))

/** POST /api/morvalen/sessions/archive. Every id comes back in exactly one of the answer's lists. */
export const archiveRequest = z.object({
  directory: z.string(),
  ids: sessionIds,
  archivedAt: z.number().nonnegative(),
  /** The one that stays in their place. Refused with 409 and the code "CHANGED" when that is in the archive by now. */
  keptId: z.string().min(1).optional(),
})
export const archiveAnswer = z.object({
  archived: z.array(z.object({ id: z.string(), archivedAt: z.number() })),
  failedIds: z.array(z.string()),
})
export type ArchiveAnswer = z.output<typeof archiveAnswer>

/** POST /api/morvalen/sessions/unarchive. */
export const unarchiveRequest = z.object({ ids: sessionIds })
export const unarchiveAnswer = z.object({
  restored: z.array(objectAs<SessionInfo>()),
  failedIds: z.array(z.string()),
})
export type UnarchiveAnswer = z.output<typeof unarchiveAnswer>
