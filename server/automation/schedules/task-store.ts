import { join } from 'node:path'
import { z } from 'zod'
import { permissionMode } from '../../../src/contract/permissions'
import { scheduledTaskSchema, taskDraftSchema } from '../../../src/contract/scheduled-tasks'
import { JsonFile } from '../../storage/json-file'

const storedRun = z.object({
  /** Of the request that begins it: made again, it changes nothing. */
  id: z.string(),
  sessionId: z.string(),
  directory: z.string(),
  startedAt: z.number(),
  /** As the task was when it began: the user may edit it meanwhile. */
  work: z.object({ name: z.string(), targetSessionId: z.string(), execution: scheduledTaskSchema.shape.execution }),
  /** The prompt has left the queue of its session, and is this message there. */
  promptId: z.string().optional(),
  deliveredAt: z.number().optional(),
  /** The session's own permission mode, which holds again after the run; null: it had none. Missing: the run changes nothing in it. */
  formerMode: permissionMode.nullable().optional(),
  goalId: z.string().optional(),
  /** By the user, and not by the end of a program. */
  isStopped: z.boolean().optional(),
  /** The run makes up for one that was cut off. */
  isRepeated: z.boolean().optional(),
  /** The user knows that it keeps others from beginning. */
  hasToldOfDelay: z.boolean().optional(),
})
export type StoredRun = z.output<typeof storedRun>

const storedTask = z.object({
  id: z.string(),
  projectId: z.string(),
  /** Missing: a file of the project describes the task. */
  draft: taskDraftSchema.omit({ id: true, enabled: true }).optional(),
  /** Of such a file: what the user has read and allowed. */
  approvedHash: z.string().optional(),
  enabled: z.boolean(),
  state: scheduledTaskSchema.shape.state,
  /** The time that was taken up last, so that a clock put back doesn't bring it again. */
  lastDueAt: z.number().optional(),
  /** This time has come, and its run has not begun yet. */
  dueAt: z.number().optional(),
  run: storedRun.optional(),
  /** The run that its user began last. A request that comes again, as its answer was lost, begins no other. */
  asked: z.object({ requestId: z.string(), sessionId: z.string(), directory: z.string() }).optional(),
  /** OpenCode did not know the session when the last run was to begin. */
  isTargetUnknown: z.boolean().optional(),
})
export type StoredTask = z.output<typeof storedTask>

/** What a run does, wherever that is written. */
export type TaskWork = NonNullable<StoredTask['draft']>

/** Undefined: none is planned. */
export function withNextRun(task: StoredTask, nextRunAt: number | undefined): StoredTask {
  const { nextRunAt: planned, ...state } = task.state
  return planned === nextRunAt ? task : { ...task, state: nextRunAt === undefined ? state : { ...state, nextRunAt } }
}

/** The task without the run that was due: it has begun, or never will. */
export function withoutDue(task: StoredTask): StoredTask {
  return task.dueAt === undefined ? task : { ...task, dueAt: undefined }
}

/** All scheduled tasks, with their runs under way. */
export class TaskStore {
  private constructor(private readonly file: JsonFile<StoredTask[]>) {}

  static async open(dataDirectory: string): Promise<TaskStore> {
    return new TaskStore(await JsonFile.open(join(dataDirectory, 'scheduled-tasks.json'), [], z.array(storedTask).parse))
  }

  list(projectId?: string): StoredTask[] {
    return this.file.value.filter((task) => !projectId || task.projectId === projectId)
  }

  find(projectId: string, id: string): StoredTask | undefined {
    return this.file.value.find((task) => task.projectId === projectId && task.id === id)
  }

  async put(task: StoredTask): Promise<void> {
    await this.file.change((tasks) => [...tasks.filter((held) => !isSame(held, task)), task])
  }

  /** Nothing happens to a task that is gone. `update` gets it as it is when its turn has come. */
  async change(
    { projectId, id }: Pick<StoredTask, 'projectId' | 'id'>,
    update: (task: StoredTask) => StoredTask,
  ): Promise<StoredTask | undefined> {
    await this.file.change((tasks) => {
      const held = tasks.find((task) => isSame(task, { projectId, id }))
      const changed = held && update(held)
      return changed === held ? tasks : tasks.map((task) => (task === held ? changed! : task))
    })
    return this.find(projectId, id)
  }

  async remove(task: Pick<StoredTask, 'projectId' | 'id'>): Promise<void> {
    await this.file.change((tasks) => tasks.filter((held) => !isSame(held, task)))
  }
}

type Named = Pick<StoredTask, 'projectId' | 'id'>
const isSame = (one: Named, other: Named) => one.id === other.id && one.projectId === other.projectId
