/*
 * Carries out what users ask of a project's scheduled tasks: list, save, switch, run and delete,
 * with methods of their own for tasks that loop files define. A stored task with a draft is the
 * user's own; one without stands for a file and keeps just what belongs to it here, such as its
 * switch, state and approval. Changes are made in callbacks that get the task as the store holds
 * it at that moment. After a change of the switch or the schedule, the prompt of a paused task is
 * called off and the scheduler looks again.
 */
import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { z } from 'zod'
import { findScheduleFault, nextRuns } from '../../../src/contract/schedule-times'
import {
  type LoopText,
  type saveTaskSchema,
  type ScheduledTask,
  type TaskDraft,
  type TaskRun,
  wordError,
} from '../../../src/contract/scheduled-tasks'
import { longestObjective } from '../../../src/contract/sessions'
import { writePath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import { type ProjectPlace, requireProject } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { versionOf } from '../text-version'
import { findApproval, requireApproval } from './loop-approval'
import { deleteLoopFile, isLoopTask, listLoopFiles, type LoopFile, readLoopText, requireLoopFile } from './loop-files'
import { Scheduler } from './scheduler'
import { busy, TaskRuns } from './task-runs'
import { type StoredTask, type TaskStore, type TaskWork, withNextRun, withoutDue } from './task-store'

const neverRun = { lastStatus: 'idle' } as const

/** Where users keep their scheduled tasks. Those that come with a repository they can only allow, and delete with their file. */
export class TaskDesk {
  private constructor(
    private readonly services: Services,
    private readonly store: TaskStore,
    private readonly runs: TaskRuns,
    private readonly scheduler: Scheduler,
  ) {}

  static async open(services: Services): Promise<TaskDesk> {
    const store = await services.tasks()
    // The desk and the scheduler share this one, since it remembers in memory which runs were
    // begun, stopped or are being looked at.
    const runs = new TaskRuns(services, store)
    return new TaskDesk(services, store, runs, new Scheduler(services, store, runs))
  }

  async list(projectId: string): Promise<ScheduledTask[]> {
    const project = await requireProject(this.services, projectId)
    const stored = this.store.list(projectId)
    // Records without a draft are skipped here, because their tasks are listed from the files
    // below. One whose file is gone thus doesn't show up.
    const own = stored.flatMap((task) => (task.draft ? [describe(task, task.draft)] : []))
    const loops = (await listLoopFiles(project.path)).map((file) => this.#describeLoop(project, file))
    return Promise.all([...own, ...(await Promise.all(loops))].map((task) => this.#addWaiting(projectId, task)))
  }

  async #addWaiting(projectId: string, task: ScheduledTask): Promise<ScheduledTask> {
    // A run whose prompt hasn't been delivered isn't asked about, and a state that can't be read
    // counts as not waiting. The mark goes into the answer alone, not into the store.
    const run = this.store.find(projectId, task.id)?.run
    const state = run?.deliveredAt ? await this.services.activity.stateOf(run.sessionId).catch(() => null) : null
    return state === 'waiting' ? { ...task, state: { ...task.state, waitsForUser: true } } : task
  }

  async #describeLoop(project: ProjectPlace, file: LoopFile): Promise<ScheduledTask> {
    // A file that nobody has switched or run yet has no record. It is shown with a made-up one
    // that is off, and listing doesn't store it.
    const stored = this.store.find(project.id, file.id) ?? { id: file.id, projectId: project.id, enabled: false, state: neverRun }
    const approval = await findApproval(this.services, stored, project, file)
    // An approval found here is one that is still missing. Such a file, like a faulty one, is
    // shown as off and without a next run, whatever its record says.
    const canRun = !approval && !file.fault
    const task = describe(canRun ? stored : withNextRun(stored, undefined), file.task)
    return {
      ...task,
      enabled: task.enabled && canRun,
      loopFile: writePath(file.path),
      ...(approval && { loopApproval: approval }),
      ...(file.fault && { state: { ...task.state, ...wordError(file.fault) } }),
    }
  }

  async save(
    projectId: string,
    { id, enabled, ...draft }: TaskDraft,
    { version, isNew }: Omit<z.output<typeof saveTaskSchema>, 'task'> = {},
  ): Promise<void> {
    await requireProject(this.services, projectId)
    if (isNew && id && isLoopTask(id)) throw new HttpFailure(400, 'This id belongs to a file.')
    const fault = findScheduleFault(draft.schedule) ?? findFault(draft)
    if (fault) throw new HttpFailure(400, fault)
    // A time that has passed is refused for an enabled task alone: a paused one may be saved with
    // it.
    const [next] = nextRuns(draft.schedule, Date.now())
    if (enabled && next === undefined) throw new HttpFailure(400, 'This time has passed.', { code: 'time-over' })
    // A new task with an id may already be there, as when the same request comes twice, and is
    // then edited instead of added again. Without isNew, an id that isn't stored ends in a 404. No
    // id means a new task.
    const former = (isNew && id ? this.store.find(projectId, id) : id && this.#require(projectId, id)) || null
    if (former && !former.draft)
      throw new HttpFailure(409, 'This task stands in a file of the project. Edit that.', { code: 'task-in-file' })
    // The order matters: a former task overrides the empty state, so its history and current run
    // stay, while the new draft and switch override the former ones.
    const task: StoredTask = { id: id ?? randomUUID(), projectId, state: neverRun, ...former, draft, enabled }
    if (former) await this.store.change(former, (held) => replaceDraft(held, { draft, enabled }, enabled ? next : undefined, version))
    else await this.store.put(withNextRun(task, enabled ? next : undefined))
    if (!enabled) await this.runs.callOff(task)
    this.scheduler.look()
  }

  async switch(projectId: string, id: string, enabled: boolean): Promise<void> {
    const task = this.#require(projectId, id)
    if (!task.draft) throw new HttpFailure(409, 'This task stands in a file of the project.', { code: 'task-in-file' })
    const [next] = nextRuns(task.draft.schedule, Date.now())
    if (enabled && next === undefined) throw new HttpFailure(400, 'This time has passed. Choose another one first.', { code: 'time-over' })
    await this.store.change(task, (held) => {
      // Switching on what is already on changes nothing, so its planned time isn't moved.
      // Switching off drops both the next run and one that is already due.
      return held.enabled && enabled ? held : withNextRun({ ...(enabled ? held : withoutDue(held)), enabled }, enabled ? next : undefined)
    })
    // Read once more, because a run may have begun since the first look, and its prompt is found
    // by the run in the record.
    if (!enabled) await this.runs.callOff(this.#require(projectId, id))
    this.scheduler.look()
  }

  async delete(projectId: string, id: string): Promise<void> {
    const task = this.#require(projectId, id)
    if (!task.draft) throw new HttpFailure(409, 'This task stands in a file of the project.', { code: 'task-in-file' })
    // Must come before the removal: it takes a waiting prompt out of the queue and gives the
    // session its former permission mode back.
    await this.runs.letGo(task)
    await this.store.remove(task)
  }

  /** Without approval not even a user who asks for it gets a prompt that they have not read. */
  async run(projectId: string, id: string, requestId?: string): Promise<TaskRun> {
    const project = await requireProject(this.services, projectId)
    const file = isLoopTask(id) ? await requireLoopFile(project.path, id) : undefined
    if (file?.fault) throw new HttpFailure(409, file.fault, { code: 'task-file-faulty' })
    const task = file ? await this.#keepLoop(project, id) : this.#require(projectId, id)
    // The same request sent again gets the session of the run it began. This stands before the
    // check for a current run, which would otherwise turn the repeat away as busy.
    if (requestId !== undefined && task.asked?.requestId === requestId) {
      const { sessionId, directory } = task.asked
      return { sessionId, directory }
    }
    if (task.run) throw busy(task.run)
    if (file) await requireApproval(this.services, this.store, task, project, file)
    return this.runs.begin(task, file?.task ?? task.draft!, project, { requestId })
  }

  #require(projectId: string, id: string): StoredTask {
    const task = this.store.find(projectId, id)
    if (!task) throw new HttpFailure(404, 'This task is gone.', { code: 'gone' })
    return task
  }

  // ---- loop files

  async readLoop(projectId: string, id: string): Promise<LoopText> {
    const project = await requireProject(this.services, projectId)
    const file = await requireLoopFile(project.path, id)
    // Nobody is asked to allow what can't run.
    if (file.fault) throw new HttpFailure(409, file.fault, { code: 'task-file-faulty' })
    return readLoopText(this.services, project, file)
  }

  async switchLoop(projectId: string, id: string, { enabled, hash }: { enabled: boolean; hash?: string }): Promise<void> {
    const project = await requireProject(this.services, projectId)
    const file = await requireLoopFile(project.path, id)
    if (enabled && file.fault) throw new HttpFailure(409, file.fault, { code: 'task-file-faulty' })
    const task = await this.#keepLoop(project, id)
    if (enabled) {
      const text = await readLoopText(this.services, project, file)
      // The hash is that of the text the user has read. Without one, the hash approved earlier
      // counts, so an unchanged file can be switched on again without being read anew.
      if (text.hash !== (hash ?? task.approvedHash)) {
        throw new HttpFailure(409, 'This file is another one than you have read. Read it again.', { code: 'LOOP_CHANGED' })
      }
    }
    const next = enabled ? nextRuns(file.task.schedule, Date.now())[0] : undefined
    // The approved hash and the switch are written in one change, so that the task isn't on while
    // its record still names an older text.
    await this.store.change(task, (held) =>
      withNextRun({ ...(enabled ? { ...held, approvedHash: hash ?? held.approvedHash } : withoutDue(held)), enabled }, next),
    )
    if (!enabled) await this.runs.callOff(task)
    this.scheduler.look()
  }

  /**
   * Makes sure that a file has a record, since runs and switches are written into one. A new
   * record is off and has never run; one that exists stays as it is.
   */
  async #keepLoop({ id: projectId }: ProjectPlace, id: string): Promise<StoredTask> {
    if (!this.store.find(projectId, id)) await this.store.put({ id, projectId, enabled: false, state: neverRun })
    return this.#require(projectId, id)
  }

  async deleteLoop(projectId: string, id: string): Promise<void> {
    const project = await requireProject(this.services, projectId)
    // The file goes first: if that fails, the record and its run are left untouched.
    await deleteLoopFile(project.path, id)
    const task = this.store.find(projectId, id)
    if (!task) return
    await this.runs.letGo(task)
    await this.store.remove(task)
  }
}

function findFault({ execution: { useDefaults, providerID, modelID, goalEnabled, prompt } }: TaskWork): string | null {
  if (!useDefaults && !(providerID && modelID)) return 'Choose a model first.'
  // Counted without surrounding white space, and a prompt of exactly the longest length still
  // passes. Without a goal the length isn't checked here.
  if (goalEnabled && prompt.trim().length > longestObjective) return `A goal may have ${longestObjective} characters.`
  return null
}

function replaceDraft(
  held: StoredTask,
  change: Required<Pick<StoredTask, 'draft' | 'enabled'>>,
  next: number | undefined,
  version?: string,
): StoredTask {
  // Example: a window has loaded version A and another one has saved B meanwhile. Saving C from
  // the first is refused, and the error carries B; saving the content of B passes. Without a
  // version nothing is compared.
  const task = describe(held, held.draft!)
  const changed = { ...held, ...change }
  // A window that saves the same again has only lost the answer.
  if (version && version !== task.version && describe(changed, change.draft).version !== task.version) {
    throw new HttpFailure(409, 'This task was changed elsewhere meanwhile.', { code: 'TASK_CHANGED', task })
  }
  const isSameTime = change.enabled && isDeepStrictEqual(change.draft.schedule, held.draft?.schedule)
  // The time may have come in this moment, or while the computer slept.
  return isSameTime ? withNextRun(changed, (held.enabled && held.state.nextRunAt) || next) : withNextRun(withoutDue(changed), next)
}

function describe({ id, enabled, state }: StoredTask, work: TaskWork): ScheduledTask {
  // The state is left out of the version, so a run that begins or ends doesn't make an open edit
  // outdated. The switch counts, so pausing a task elsewhere does.
  return { id, enabled, ...work, version: versionOf(JSON.stringify([enabled, work])), state }
}
