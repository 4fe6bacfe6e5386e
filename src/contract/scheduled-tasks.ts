import { z } from 'zod'
import { recognizeServerText, writeInEnglish } from './server-texts'
import type { ServerText } from './write-server-text'

// The calls below /api/projects/{projectId}/scheduled-tasks: prompts that the server sends by itself.

const clockTime = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/)
const timezone = z.string().trim().min(1)

/** Days of the week begin with Sunday as 0. */
const scheduleSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('daily'), timezone, times: z.array(clockTime).min(1) }),
  z.object({ kind: z.literal('weekly'), timezone, times: z.array(clockTime).min(1), weekdays: z.array(z.int().min(0).max(6)).min(1) }),
  z.object({ kind: z.literal('once'), timezone, date: z.string().regex(/^\d{4}-\d{2}-\d{2}$/), time: clockTime }),
  /** Five fields: minute, hour, day of the month, month, day of the week. */
  z.object({ kind: z.literal('cron'), timezone, cron: z.string().trim().min(1) }),
])
export type TaskSchedule = z.output<typeof scheduleSchema>

const executionSchema = z.object({
  prompt: z.string(),
  /** Left empty only with `useDefaults`. */
  providerID: z.string(),
  modelID: z.string(),
  variant: z.string().optional(),
  agent: z.string().optional(),
  /** Model, thinking level and agent are those that a new session gets when the task runs. */
  useDefaults: z.literal(true).optional(),
  /** Permission requests are allowed from the prompt until the session rests. */
  permissionAutoAccept: z.literal(true).optional(),
  /** The prompt becomes the goal of the session, which works on until it is reached. */
  goalEnabled: z.literal(true).optional(),
  goalTokenBudget: z.number().positive().optional(),
})
export type TaskExecution = z.output<typeof executionSchema>

/** PUT: the task as the user wrote it. */
export const taskDraftSchema = z.object({
  id: z.string().min(1).optional(),
  name: z.string().trim().min(1).max(200),
  /** Empty: each run gets a session of its own. */
  targetSessionId: z.string().default(''),
  enabled: z.boolean(),
  schedule: scheduleSchema,
  execution: executionSchema.refine(({ prompt }) => prompt.trim() !== '', { path: ['prompt'] }),
})
export type TaskDraft = z.output<typeof taskDraftSchema>

/**
 * `isNew`: a task with this `id` is made. Who gets no answer saves it again, and has one task all the same. Else an `id` that is gone is
 * 404. `version`: of the task that the caller has begun with. When it is another one by now, the answer is 409 with the code "TASK_CHANGED"
 * and the `task` as it is.
 */
export const saveTaskSchema = z.object({ task: taskDraftSchema, version: z.string().optional(), isNew: z.literal(true).optional() })

const taskStateSchema = z.object({
  /**
   * "queued": the prompt waits until the target session has nothing else to do. "skipped": the last time passed without a run. "failed":
   * the run could not begin, "error": it did not end well. `lastError` says why.
   */
  lastStatus: z.enum(['idle', 'queued', 'running', 'success', 'skipped', 'failed', 'error', 'cancelled']),
  lastRunAt: z.number().optional(),
  /** Missing while the task is switched off. */
  nextRunAt: z.number().optional(),
  lastError: z.string().optional(),
  /** The same for readers of other languages, when the server has worded it. */
  lastErrorText: z.custom<ServerText>((text) => typeof text === 'object').optional(),
  lastSessionId: z.string().optional(),
  /** The run waits for an answer of the user. */
  waitsForUser: z.literal(true).optional(),
})
export type TaskState = z.output<typeof taskStateSchema>

/** Takes the place of a former one as a whole. */
export function wordError(reason: ServerText): Pick<TaskState, 'lastError' | 'lastErrorText'> {
  const text = typeof reason === 'string' ? recognizeServerText(reason) : reason
  return { lastError: writeInEnglish(text), lastErrorText: typeof text === 'string' ? undefined : text }
}

export const scheduledTaskSchema = taskDraftSchema.extend({
  id: z.string(),
  execution: executionSchema,
  /** Stands for all that the user has written. */
  version: z.string(),
  state: taskStateSchema,
  /** The file of the project that the task comes from. It can't be saved here. */
  loopFile: z.string().optional(),
  /** Nobody has allowed it on this machine: "outdated" when it has changed since somebody did. It never runs like that. */
  loopApproval: z.enum(['outdated', 'never']).optional(),
})
export type ScheduledTask = z.output<typeof scheduledTaskSchema>

export const changedTaskSchema = z.object({ code: z.literal('TASK_CHANGED'), task: scheduledTaskSchema })

/** The answer to GET and to every change. */
export const taskListSchema = z.object({ tasks: z.array(scheduledTaskSchema) })

/** PATCH /{taskId} changes nothing else. For a task of a loop file there is a call of its own. */
export const taskSwitchSchema = z.object({ enabled: z.boolean() })

// ---- runs

/**
 * POST /{taskId}/run answers when the prompt is accepted. 409 with `busy` while a run is under way or waits in the target's queue;
 * with the code "LOOP_NOT_APPROVED" for a loop file that nobody has allowed yet. A request that comes again with the id of an earlier
 * one gets the same answer and begins nothing.
 */
export const runRequestSchema = z.object({ requestId: z.string().min(1).max(100).optional() })
export const taskRunSchema = z.object({ sessionId: z.string(), directory: z.string() })
export type TaskRun = z.output<typeof taskRunSchema>
export const busyTaskSchema = z.object({ busy: z.enum(['running', 'queued']) })

// ---- loop files

/**
 * GET /{taskId}/loop-file: all that the agent would be told, to be read before it is allowed. The prompt has its snippets put in;
 * `parts` are its agent and those that it or its command calls, with all that they may do, and the commands and skills that it names.
 */
export const loopTextSchema = z.object({
  path: z.string(),
  prompt: z.string(),
  parts: z.array(z.object({ name: z.string(), text: z.string() })),
  /** Stands for all of this. */
  hash: z.string(),
})
export type LoopText = z.output<typeof loopTextSchema>

/**
 * PATCH /{taskId}/loop-file. `hash`: what the user has read, and allows by this; needed to switch a task on that isn't allowed. 409
 * with the code "LOOP_CHANGED" when the text is another one by now.
 */
export const loopSwitchSchema = z.object({ enabled: z.boolean(), hash: z.string().optional() })

// ---- target sessions

export const mostTargetCandidates = 500

/** POST /targets/eligible: which of these sessions a task of this project can write to. */
export const targetCandidatesSchema = z.object({
  candidates: z.array(z.object({ sessionId: z.string().min(1), directory: z.string() })).max(mostTargetCandidates),
})
export const eligibleTargetsSchema = z.object({ eligible: z.array(z.object({ sessionId: z.string().min(1) })) })
