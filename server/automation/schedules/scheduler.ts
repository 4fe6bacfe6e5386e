import { randomUUID } from 'node:crypto'
import { findScheduleFault, nextRuns } from '../../../src/contract/schedule-times'
import type { LoopText, ScheduledTask, TaskDraft, TaskRun } from '../../../src/contract/scheduled-tasks'
import { longestObjective } from '../../../src/contract/session-goals'
import { readSetting } from '../../../src/contract/settings'
import { oneAtATime } from '../../../src/lib/in-turn'
import { writePath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import { findProjectPlace, type ProjectPlace, requireProject } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { deleteLoopFile, isLoopTask, listLoopFiles, type LoopFile, readLoopText, requireLoopFile } from './loop-files'
import { busy, TaskRuns } from './task-runs'
import { type StoredTask, TaskStore } from './task-store'

/** A timer doesn't notice that the computer has slept or that its clock was set. */
const longestNap = 30_000
/** Who comes later than that finds another day's work. */
const longestDelay = 5 * 60_000
const openCodePatience = 60_000
/** So far a clock may be put back without a run coming twice. */
const clockCorrection = 60 * 60_000

const neverRun = { lastStatus: 'idle' } as const

/** Keeps the scheduled tasks of all projects, and sends their prompts when it is time, whether or not a window is open. */
export class Scheduler {
  readonly #runs: TaskRuns
  readonly #inTurn = oneAtATime()
  #timer: NodeJS.Timeout | undefined
  #isStopped = false

  private constructor(
    private readonly services: Services,
    private readonly store: TaskStore,
  ) {
    this.#runs = new TaskRuns(services, store)
  }

  static async open(services: Services): Promise<Scheduler> {
    const scheduler = new Scheduler(services, await TaskStore.open(services.environment.dataDirectory))
    services.onClose(() => scheduler.#stop())
    services.settings.onChange((keys) => {
      if (keys.has('projects')) scheduler.#watchClock()
    })
    scheduler.#watchClock()
    return scheduler
  }

  #stop(): void {
    this.#isStopped = true
    clearTimeout(this.#timer)
  }

  #warn(message: string, error: unknown): void {
    this.services.log.warn('schedules', message, error)
  }

  // ---- the clock

  #watchClock(): void {
    void this.#inTurn(async () => {
      clearTimeout(this.#timer)
      this.#runs.lookAtAll()
      await Promise.all(this.store.list().map((task) => {
        return this.#considerTime(task).catch((error: unknown) => this.#warn('A scheduled task could not be looked at', error))
      }))
      if (this.#isStopped) return
      const next = Math.min(...this.store.list().map(({ state }) => state.nextRunAt ?? Infinity))
      this.#timer = setTimeout(() => this.#watchClock(), Math.min(Math.max(next - Date.now(), 200), longestNap)).unref()
    })
  }

  async #considerTime(task: StoredTask): Promise<void> {
    if (!task.enabled || this.#isStopped) return
    const project = findProjectPlace(this.services, task.projectId)
    // Nobody sees what a closed project does. Its tasks rest until it is back.
    if (!project) return void (await this.store.change(task, (held) => withNextRun(held, undefined)))
    const loop = isLoopTask(task.id) ? (await listLoopFiles(project.path)).find(({ id }) => id === task.id) : undefined
    const work = task.draft ?? loop?.task
    if (!work || loop?.fault) return void (await this.store.change(task, (held) => withNextRun(held, undefined)))
    const now = Date.now()
    const planned = task.state.nextRunAt
    const next = findNextRun(task, work, now)
    if (planned === undefined || planned > now) {
      // A clock that ran ahead has planned too far.
      if (next !== planned) await this.store.change(task, (held) => withNextRun(held, next))
      return
    }
    const isOver = work.schedule.kind === 'once'
    await this.store.change(task, (held) => ({ ...withNextRun(held, isOver ? undefined : next), enabled: !isOver, lastDueAt: planned }))
    const at = new Date(planned).toLocaleString('en', { timeZone: work.schedule.timezone, dateStyle: 'medium', timeStyle: 'short' })
    if (now - planned > longestDelay) return this.#skip(task, work, `The server was off, or the computer asleep, on ${at}.`)
    // Its start takes time, and others may be due.
    this.#runWhenDue(task, work, project, loop, at).catch((error: unknown) => this.#warn('A scheduled task could not begin', error))
  }

  async #runWhenDue(task: StoredTask, work: Work, project: ProjectPlace, loop: LoopFile | undefined, at: string): Promise<void> {
    const running = this.store.find(task.projectId, task.id)?.run
    if (running) return this.#tellOfDelay(task, work, at)
    if (!(await this.services.openCode.waitUntilReady(openCodePatience))) return this.#skip(task, work, `OpenCode could not be reached on ${at}.`)
    try {
      if (loop) await this.#requireApproval(task, project, loop)
      await this.#runs.begin(task, work, project)
    } catch (error) {
      await this.#skip(task, work, (error as Error).message, 'failed')
    }
  }

  /** One that waits for its user would hold up all later ones without a word. */
  async #tellOfDelay(task: StoredTask, work: Work, at: string): Promise<void> {
    const run = this.store.find(task.projectId, task.id)?.run
    if (!run) return
    const isWaiting = (await this.services.activity.stateOf(run.sessionId).catch(() => 'working')) === 'waiting'
    const lastError = `The run before ${isWaiting ? 'waits for you' : 'was still at work'}, so the one on ${at} was left out.`
    await this.store.change(task, (held) => ({
      ...held, state: { ...held.state, lastError }, run: held.run && { ...held.run, hasToldOfDelay: isWaiting || held.run.hasToldOfDelay },
    }))
    if (isWaiting && !run.hasToldOfDelay) this.#notify(task, work, lastError, run)
  }

  async #skip(task: StoredTask, work: Work, lastError: string, lastStatus: 'skipped' | 'failed' = 'skipped'): Promise<void> {
    await this.store.change(task, (held) => ({ ...held, state: { ...held.state, lastStatus, lastError } }))
    this.services.notices.publish('morvalen:scheduled-task-ran', { projectId: task.projectId, taskId: task.id, ranAt: Date.now(), status: 'error' })
    this.#notify(task, work, lastError)
  }

  #notify({ id }: StoredTask, { name }: Work, body: string, run?: { sessionId: string; directory: string }): void {
    const { notifier, settings } = this.services
    if (!readSetting(settings.read(), 'notifyOnError')) return
    notifier.notify({ kind: 'error', title: `Scheduled task: ${name}`, body, tag: `scheduled-${id}`, sessionId: run?.sessionId, directory: run?.directory })
  }

  // ---- what windows ask for

  async list(projectId: string): Promise<ScheduledTask[]> {
    const project = await requireProject(this.services, projectId)
    const stored = this.store.list(projectId)
    const own = stored.flatMap((task) => (task.draft ? [describe(task, task.draft)] : []))
    const loops = (await listLoopFiles(project.path)).map((file) => this.#describeLoop(project, file))
    return Promise.all([...own, ...(await Promise.all(loops))].map((task) => this.#addWaiting(projectId, task)))
  }

  async #addWaiting(projectId: string, task: ScheduledTask): Promise<ScheduledTask> {
    const run = this.store.find(projectId, task.id)?.run
    const state = run?.deliveredAt ? await this.services.activity.stateOf(run.sessionId).catch(() => null) : null
    return state === 'waiting' ? { ...task, state: { ...task.state, waitsForUser: true } } : task
  }

  async #describeLoop(project: ProjectPlace, file: LoopFile): Promise<ScheduledTask> {
    const stored = this.store.find(project.id, file.id) ?? { id: file.id, projectId: project.id, enabled: false, state: neverRun }
    const approval = await this.#findApproval(stored, project, file)
    const task = describe(stored, file.task)
    return {
      ...task,
      enabled: task.enabled && !approval && !file.fault,
      loopFile: writePath(file.path),
      ...(approval && { loopApproval: approval }),
      ...(file.fault && { state: { ...task.state, lastError: file.fault } }),
    }
  }

  async #findApproval({ approvedHash }: StoredTask, project: ProjectPlace, file: LoopFile): Promise<ScheduledTask['loopApproval']> {
    if (!approvedHash) return 'never'
    // Without OpenCode nobody can say what the commands are that it names, and nothing runs.
    const text = await readLoopText(this.services.openCode, project.path, file).catch(() => null)
    return text && text.hash !== approvedHash ? 'outdated' : undefined
  }

  async #requireApproval(task: StoredTask, project: ProjectPlace, file: LoopFile): Promise<void> {
    const { hash } = await readLoopText(this.services.openCode, project.path, file)
    const held = this.store.find(task.projectId, task.id)
    if (held?.approvedHash === hash) return
    await this.store.change(task, (stored) => ({ ...withNextRun(stored, undefined), enabled: false }))
    const sentence = held?.approvedHash ? 'Its file has changed since you allowed it.' : 'Nobody has allowed this file on this machine yet.'
    throw new HttpFailure(409, `${sentence} Read it, and switch the task on again.`, { code: 'LOOP_NOT_APPROVED' })
  }

  async save(projectId: string, { id, enabled, ...draft }: TaskDraft): Promise<void> {
    await requireProject(this.services, projectId)
    const fault = findScheduleFault(draft.schedule) ?? findFault(draft)
    if (fault) throw new HttpFailure(400, fault)
    const [next] = nextRuns(draft.schedule, Date.now())
    if (enabled && next === undefined) throw new HttpFailure(400, 'This time is over.')
    const former = id ? this.#require(projectId, id) : null
    if (former && !former.draft) throw new HttpFailure(409, 'This task stands in a file of the project. Edit that.')
    const task: StoredTask = { id: randomUUID(), projectId, state: neverRun, ...former, draft, enabled }
    if (former) await this.store.change(former, (held) => withNextRun({ ...held, draft, enabled }, enabled ? next : undefined))
    else await this.store.put(withNextRun(task, enabled ? next : undefined))
    if (!enabled) await this.#runs.callOff(task)
    this.#watchClock()
  }

  async switch(projectId: string, id: string, enabled: boolean): Promise<void> {
    const task = this.#require(projectId, id)
    if (!task.draft) throw new HttpFailure(409, 'This task stands in a file of the project.')
    const [next] = nextRuns(task.draft.schedule, Date.now())
    if (enabled && next === undefined) throw new HttpFailure(400, 'This time is over. Choose another one first.')
    await this.store.change(task, (held) => withNextRun({ ...held, enabled }, enabled ? next : undefined))
    if (!enabled) await this.#runs.callOff(this.#require(projectId, id))
    this.#watchClock()
  }

  async delete(projectId: string, id: string): Promise<void> {
    const task = this.#require(projectId, id)
    if (!task.draft) throw new HttpFailure(409, 'This task stands in a file of the project.')
    await this.#runs.callOff(task)
    await this.store.remove(task)
  }

  /** Without approval not even a user who asks for it gets a prompt that they have not read. */
  async run(projectId: string, id: string): Promise<TaskRun> {
    const project = await requireProject(this.services, projectId)
    const file = isLoopTask(id) ? await requireLoopFile(project.path, id) : undefined
    if (file?.fault) throw new HttpFailure(409, file.fault)
    const task = file ? await this.#keepLoop(project, id) : this.#require(projectId, id)
    if (task.run) throw busy(task.run)
    if (file) await this.#requireApproval(task, project, file)
    return this.#runs.begin(task, file?.task ?? task.draft!, project)
  }

  #require(projectId: string, id: string): StoredTask {
    const task = this.store.find(projectId, id)
    if (!task) throw new HttpFailure(404, 'This task is gone.')
    return task
  }

  // ---- loop files

  async readLoop(projectId: string, id: string): Promise<LoopText> {
    const project = await requireProject(this.services, projectId)
    return readLoopText(this.services.openCode, project.path, await requireLoopFile(project.path, id))
  }

  async switchLoop(projectId: string, id: string, { enabled, hash }: { enabled: boolean; hash?: string }): Promise<void> {
    const project = await requireProject(this.services, projectId)
    const file = await requireLoopFile(project.path, id)
    if (enabled && file.fault) throw new HttpFailure(409, file.fault)
    const task = await this.#keepLoop(project, id)
    if (enabled) {
      const text = await readLoopText(this.services.openCode, project.path, file)
      if (text.hash !== (hash ?? task.approvedHash)) {
        throw new HttpFailure(409, 'This file is another one than you have read. Read it again.', { code: 'LOOP_CHANGED' })
      }
    }
    const next = enabled ? nextRuns(file.task.schedule, Date.now())[0] : undefined
    await this.store.change(task, (held) => withNextRun({ ...held, enabled, approvedHash: hash ?? held.approvedHash }, next))
    if (!enabled) await this.#runs.callOff(task)
    this.#watchClock()
  }

  async #keepLoop({ id: projectId }: ProjectPlace, id: string): Promise<StoredTask> {
    if (!this.store.find(projectId, id)) await this.store.put({ id, projectId, enabled: false, state: neverRun })
    return this.#require(projectId, id)
  }

  async deleteLoop(projectId: string, id: string): Promise<void> {
    const project = await requireProject(this.services, projectId)
    await deleteLoopFile(project.path, id)
    const task = this.store.find(projectId, id)
    if (!task) return
    await this.#runs.callOff(task)
    await this.store.remove(task)
  }
}

type Work = Omit<TaskDraft, 'id' | 'enabled'>

function findFault({ execution: { useDefaults, providerID, modelID, goalEnabled, prompt } }: Work): string | null {
  if (!useDefaults && !(providerID && modelID)) return 'Choose a model first.'
  if (goalEnabled && prompt.trim().length > longestObjective) return `A goal may have ${longestObjective} characters.`
  return null
}

/** The same time doesn't come again when the clock was put back a little. */
function findNextRun({ lastDueAt = 0 }: StoredTask, { schedule }: Work, now: number): number | undefined {
  const from = lastDueAt > now && lastDueAt - now < clockCorrection ? lastDueAt : now
  return nextRuns(schedule, from)[0]
}

function withNextRun(task: StoredTask, nextRunAt: number | undefined): StoredTask {
  const { nextRunAt: planned, ...state } = task.state
  return planned === nextRunAt ? task : { ...task, state: nextRunAt === undefined ? state : { ...state, nextRunAt } }
}

function describe({ id, enabled, state }: StoredTask, work: Work): ScheduledTask {
  return { id, enabled, ...work, state }
}
