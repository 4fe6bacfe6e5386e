import { nextRuns } from '../../../src/contract/schedule-times'
import { readSetting } from '../../../src/contract/settings'
import { oneAtATime } from '../../../src/lib/in-turn'
import { findProjectPlace, type ProjectPlace } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { requireApproval } from './loop-approval'
import { isLoopTask, listLoopFiles, type LoopFile } from './loop-files'
import type { TaskRuns } from './task-runs'
import { type StoredTask, type TaskStore, type TaskWork, withNextRun } from './task-store'

/** A timer doesn't notice that the computer has slept or that its clock was set. */
const longestNap = 30_000
/** Who comes later than that finds another day's work. */
const longestDelay = 5 * 60_000
const openCodePatience = 60_000
/** So far a clock may be put back without a run coming twice. */
const clockCorrection = 60 * 60_000

/** Sends the prompts of scheduled tasks when it is time, whether or not a window is open. */
export class Scheduler {
  readonly #inTurn = oneAtATime()
  #timer: NodeJS.Timeout | undefined
  #isStopped = false

  constructor(
    private readonly services: Services,
    private readonly store: TaskStore,
    private readonly runs: TaskRuns,
  ) {
    services.onClose(() => {
      this.#isStopped = true
      clearTimeout(this.#timer)
    })
    services.settings.onChange((keys) => {
      if (keys.has('projects')) this.look()
    })
    this.look()
  }

  #warn(message: string, error: unknown): void {
    this.services.log.warn('schedules', message, error)
  }

  /** At the clock and at the runs under way, now and from then on whenever something is due. */
  look(): void {
    void this.#inTurn(async () => {
      clearTimeout(this.#timer)
      this.runs.lookAtAll()
      await Promise.all(this.store.list().map((task) => {
        return this.#considerTime(task).catch((error: unknown) => this.#warn('A scheduled task could not be looked at', error))
      }))
      if (this.#isStopped) return
      const next = Math.min(...this.store.list().map(({ state }) => state.nextRunAt ?? Infinity))
      this.#timer = setTimeout(() => this.look(), Math.min(Math.max(next - Date.now(), 200), longestNap)).unref()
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
    let isDue = false
    await this.store.change(task, (held) => {
      // The user may have paused it, or given it another time, in this moment.
      isDue = held.enabled && held.state.nextRunAt === planned
      return isDue ? { ...withNextRun(held, isOver ? undefined : next), enabled: !isOver, lastDueAt: planned } : held
    })
    if (!isDue) return
    const at = new Date(planned).toLocaleString('en', { timeZone: work.schedule.timezone, dateStyle: 'medium', timeStyle: 'short' })
    if (now - planned > longestDelay) return this.#skip(task, work, `The server was off, or the computer asleep, on ${at}.`)
    // The start of a task takes time, and others may be due.
    this.#runWhenDue(task, work, project, loop, at).catch((error: unknown) => this.#warn('A scheduled task could not begin', error))
  }

  async #runWhenDue(task: StoredTask, work: TaskWork, project: ProjectPlace, loop: LoopFile | undefined, at: string): Promise<void> {
    const running = this.store.find(task.projectId, task.id)?.run
    if (running) return this.#tellOfDelay(task, work, at)
    if (!(await this.services.openCode.waitUntilReady(openCodePatience))) return this.#skip(task, work, `OpenCode could not be reached on ${at}.`)
    try {
      if (loop) await requireApproval(this.services.openCode, this.store, task, project, loop)
      await this.runs.begin(task, work, project)
    } catch (error) {
      await this.#skip(task, work, (error as Error).message, 'failed')
    }
  }

  /** A run that waits for its user would hold up all later ones without a word. */
  async #tellOfDelay(task: StoredTask, work: TaskWork, at: string): Promise<void> {
    const run = this.store.find(task.projectId, task.id)?.run
    if (!run) return
    const isWaiting = (await this.services.activity.stateOf(run.sessionId).catch(() => 'working')) === 'waiting'
    const lastError = `The run before ${isWaiting ? 'waits for you' : 'was still at work'}, so the one on ${at} was left out.`
    await this.store.change(task, (held) => ({
      ...held, state: { ...held.state, lastError }, run: held.run && { ...held.run, hasToldOfDelay: isWaiting || held.run.hasToldOfDelay },
    }))
    if (isWaiting && !run.hasToldOfDelay) this.#notify(task, work, lastError, run)
  }

  async #skip(task: StoredTask, work: TaskWork, lastError: string, lastStatus: 'skipped' | 'failed' = 'skipped'): Promise<void> {
    await this.store.change(task, (held) => ({ ...held, state: { ...held.state, lastStatus, lastError } }))
    this.services.notices.publish('morvalen:scheduled-task-ran', { projectId: task.projectId, taskId: task.id, ranAt: Date.now(), status: 'error' })
    this.#notify(task, work, lastError)
  }

  #notify({ id }: StoredTask, { name }: TaskWork, body: string, run?: { sessionId: string; directory: string }): void {
    const { notifier, settings } = this.services
    if (!readSetting(settings.read(), 'notifyOnError')) return
    notifier.notify({ kind: 'error', title: `Scheduled task: ${name}`, body, tag: `scheduled-${id}`, sessionId: run?.sessionId, directory: run?.directory })
  }
}

/** The same time doesn't come again when the clock was put back a little. */
function findNextRun({ lastDueAt = 0 }: StoredTask, { schedule }: TaskWork, now: number): number | undefined {
  const from = lastDueAt > now && lastDueAt - now < clockCorrection ? lastDueAt : now
  return nextRuns(schedule, from)[0]
}

