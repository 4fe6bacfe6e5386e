import type { z } from 'zod'
import {
  busyTaskSchema,
  changedTaskSchema,
  eligibleTargetsSchema,
  type LoopText,
  loopTextSchema,
  mostTargetCandidates,
  type runRequestSchema,
  type ScheduledTask,
  type TaskDraft,
  taskListSchema,
  type TaskRun,
  taskRunSchema,
} from '../../contract/scheduled-tasks'
import { randomId } from '../../lib/random-id'
import { callServer, type ServerCall, ServerCallError } from '../../runtime/call-server'

type Call = Pick<ServerCall, 'method' | 'body' | 'isRepeatable'>

function call<Schema extends z.ZodType>(projectId: string, path: string, schema: Schema, options?: Call): Promise<z.output<Schema>> {
  return callServer(`/api/projects/${encodeURIComponent(projectId)}/scheduled-tasks${path}`, schema, options)
}

const pathOf = ({ id, loopFile }: ScheduledTask) => `/${encodeURIComponent(id)}${loopFile ? '/loop-file' : ''}`

/** Each change answers all tasks of the project. */
const listAfter = async (projectId: string, path: string, options?: Call) => (await call(projectId, path, taskListSchema, options)).tasks

export const listScheduledTasks = (projectId: string) => listAfter(projectId, '')

/** `version`: of the task that the user has edited; missing for a new one. */
export function saveScheduledTask(projectId: string, task: TaskDraft, version: string | undefined): Promise<ScheduledTask[]> {
  const isNew = version === undefined
  return listAfter(projectId, '', { method: 'PUT', isRepeatable: isNew, body: { task, version, ...(isNew && { isNew }) } })
}

/** The task as somebody else has written it meanwhile, when that is why it was not saved. */
export function readChangedTask(error: unknown): ScheduledTask | undefined {
  return error instanceof ServerCallError && error.status === 409 ? changedTaskSchema.safeParse(error.answer).data?.task : undefined
}

/** The task was deleted meanwhile. */
export const isTaskGone = (error: unknown) => error instanceof ServerCallError && error.status === 404

/** `hash`: of the loop file's text, which the user has read. */
export function switchTask(projectId: string, task: ScheduledTask, enabled: boolean, hash?: string): Promise<ScheduledTask[]> {
  return listAfter(projectId, pathOf(task), { method: 'PATCH', body: { enabled, hash } })
}

export function deleteScheduledTask(projectId: string, task: ScheduledTask): Promise<ScheduledTask[]> {
  return listAfter(projectId, pathOf(task), { method: 'DELETE' })
}

export function readLoopText(projectId: string, task: ScheduledTask): Promise<LoopText> {
  return call(projectId, pathOf(task), loopTextSchema)
}

export function runScheduledTask(projectId: string, { id }: ScheduledTask): Promise<TaskRun> {
  const body: z.input<typeof runRequestSchema> = { requestId: randomId() }
  return call(projectId, `/${encodeURIComponent(id)}/run`, taskRunSchema, { method: 'POST', body, isRepeatable: true })
}

/** "running" or "queued" when the task could not be started because of that. */
export function readBusy(error: unknown): 'running' | 'queued' | undefined {
  return error instanceof ServerCallError && error.status === 409 ? busyTaskSchema.safeParse(error.answer).data?.busy : undefined
}

/** Which of these sessions a task of the project can write to. */
export async function resolveEligibleTargets(
  projectId: string,
  candidates: { sessionId: string; directory: string }[],
): Promise<ReadonlySet<string>> {
  const body = { candidates: candidates.slice(0, mostTargetCandidates) }
  const { eligible } = await call(projectId, '/targets/eligible', eligibleTargetsSchema, { method: 'POST', isRepeatable: true, body })
  return new Set(eligible.map(({ sessionId }) => sessionId))
}
