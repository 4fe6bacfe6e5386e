import { nextRuns } from '../../../src/contract/schedule-times'
import { wordError } from '../../../src/contract/scheduled-tasks'
import { recognizeServerText } from '../../../src/contract/server-texts'
import type { ServerText } from '../../../src/contract/write-server-text'
import { oneAtATime } from '../../../src/lib/in-turn'
import { HttpFailure } from '../../http/failure'
import { findProjectPlace, type ProjectPlace } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { requireApproval } from './loop-approval'
import { isLoopTask, listLoopFiles, type LoopFile } from './loop-files'
import { notifyOfTask } from './notify-of-task'
import { isOnlyRun, type TaskRuns } from './task-runs'
import { type StoredTask, type TaskStore, type TaskWork, withNextRun, withoutDue } from './task-store'

/** A timer doesn't notice that the computer has slept or that its clock was set. */
const longestNap = 30_000
/** In milliseconds: a run that begins later than this says so. */
const punctuality = 5 * 60_000
/** So late a run is made up for, as when the computer has slept. Later it would find another day's work. */
const longestDelay = 24 * 60 * 60_000
/** In milliseconds. An agent that is at work for longer has most likely got stuck. */
const longestWork = 12 * 60 * 60_000
const openCodePatience = 60_000
/** So far a clock may be put back without a run coming twice. */
const clockCorrection = 60 * 60_000

/** Sends the prompts of scheduled tasks when it is time, whether or not a window is open. */
export class Scheduler {
  readonly #inTurn = oneAtATime()
  /** Tasks whose due run is being begun. */
  readonly #beginning = new Set<string>()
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
      let hasFailed = false
      await Promise.all(
        this.store.list().map((task) =>
          this.#considerTime(task).catch((error: unknown) => {
            hasFailed = true
            this.#warn('A scheduled task could not be looked at', error)
          }),
        ),
      )
      if (this.#isStopped) return
      const next = Math.min(...this.store.list().map(({ state }) => state.nextRunAt ?? Infinity))
      // On a full disk a task stays due. Looking again at once would only fill the log.
      const nap = hasFailed ? longestNap : Math.min(Math.max(next - Date.now(), 200), longestNap)
      this.#timer = setTimeout(() => this.look(), nap).unref()
    })
  }

  async #considerTime(task: StoredTask): Promise<void> {
    if (this.#isStopped) return
    // An earlier version has left a next run to those that were switched off. Nobody would take it up, and the clock would wait for it.
    if (!task.enabled && task.state.nextRunAt !== undefined)
      await this.store.change(task, (held) => (held.enabled ? held : withNextRun(held, undefined)))
    if (!task.enabled && task.dueAt === undefined) return
    const project = findProjectPlace(this.services, task.projectId)
    const loop = project && isLoopTask(task.id) ? (await listLoopFiles(project.path)).find(({ id }) => id === task.id) : undefined
    const work = task.draft ?? loop?.task
    // Nobody sees what a closed project does. Its tasks rest until it is back.
    if (!project || !work || loop?.fault) return void (await this.store.change(task, (held) => withoutDue(withNextRun(held, undefined))))
    if (task.enabled) await this.#takeUpTime(task, work)
    this.#beginDue(task, work, project, loop).catch((error: unknown) => this.#warn('A scheduled task could not begin', error))
  }

  /** Notes that a run is due, and plans the next one. It is still due when this server ends before it could begin. */
  async #takeUpTime(task: StoredTask, work: TaskWork): Promise<void> {
    const now = Date.now()
    const planned = task.state.nextRunAt
    const next = findNextRun(task, work, now)
    if (planned === undefined && next === undefined && work.schedule.kind === 'once' && task.dueAt === undefined)
      return this.#giveUp(task, work)
    if (planned === undefined || planned > now) {
      // A clock that ran ahead has planned too far.
      if (next !== planned) await this.store.change(task, (held) => withNextRun(held, next))
      return
    }
    const isOver = work.schedule.kind === 'once'
    // Of all that was missed only one run is made up for, and none right before the next one.
    const isNextSoon = now - planned > punctuality && next !== undefined && next - now < punctuality
    const dueAt = isNextSoon
      ? undefined
      : [planned, ...nextRuns(work.schedule, now - longestDelay)].find((time) => time <= now && now - time <= longestDelay)
    let isDue = false
    await this.store.change(task, (held) => {
      // The user may have paused it, or given it another time, in this moment.
      isDue = held.enabled && held.state.nextRunAt === planned
      if (!isDue) return held
      return { ...withNextRun(held, isOver ? undefined : next), enabled: !isOver, lastDueAt: planned, dueAt }
    })
    if (isDue && dueAt === undefined && !isNextSoon)
      await this.#skip(task, work, { key: 'server.task.missed', values: { time: momentOf(planned, work) } })
  }

  /** Gives up a task whose only time has passed while nobody could run it. */
  async #giveUp(task: StoredTask, work: TaskWork): Promise<void> {
    let isLeft = false
    await this.store.change(task, (held) => {
      isLeft = held.enabled && held.state.nextRunAt === undefined
      return isLeft ? { ...held, enabled: false } : held
    })
    if (isLeft) await this.#skip(task, work, { key: 'server.task.projectClosed' })
  }

  /** The start of a task takes time, and others may be due. */
  async #beginDue(task: StoredTask, work: TaskWork, project: ProjectPlace, loop: LoopFile | undefined): Promise<void> {
    const key = `${task.projectId} ${task.id}`
    const dueAt = this.store.find(task.projectId, task.id)?.dueAt
    if (dueAt === undefined || this.#beginning.has(key)) return
    this.#beginning.add(key)
    try {
      const at = momentOf(dueAt, work)
      if (Date.now() - dueAt > longestDelay) {
        const isGone = this.store.find(task.projectId, task.id)?.isTargetUnknown
        return await this.#skip(
          task,
          work,
          isGone ? { key: 'server.task.targetGone' } : { key: 'server.task.opencodeGone', values: { time: at } },
        )
      }
      if (this.store.find(task.projectId, task.id)?.run) return await this.#tellOfDelay(task, work, at)
      const isReady = await this.services.openCode.waitUntilReady(openCodePatience)
      // The user may have paused, changed or deleted it meanwhile.
      const held = this.store.find(task.projectId, task.id)
      if (held?.dueAt !== dueAt || this.#isStopped) return
      if (!isReady) return await this.#tellOfOutage(held, work, { key: 'server.task.opencodeAway', values: { time: at } })
      if (loop) await requireApproval(this.services, this.store, task, project, loop)
      const run = await this.runs.begin(held, held.draft ?? work, project)
      if (Date.now() - dueAt < punctuality) return
      notifyOfTask(this.services, task, work, 'completion', { key: 'server.task.begunLate', values: { time: at } }, run)
    } catch (error) {
      // The user was a moment earlier.
      if (this.store.find(task.projectId, task.id)?.run) return await this.#tellOfDelay(task, work, momentOf(dueAt, work))
      const reason = recognizeServerText((error as Error).message)
      const held = this.store.find(task.projectId, task.id)
      const isSessionUnknown = error instanceof HttpFailure && error.fields.code === 'task-session-unknown'
      if (isSessionUnknown && held && isOnlyRun(held)) return await this.#tellOfOutage(held, work, reason)
      await this.#skip(task, work, reason, 'failed')
    } finally {
      this.#beginning.delete(key)
    }
  }

  /** It begins as soon as OpenCode is back, or the one that knows its session. */
  async #tellOfOutage(task: StoredTask, work: TaskWork, reason: ServerText): Promise<void> {
    const error = wordError(reason)
    if (task.state.lastError === error.lastError) return
    await this.store.change(task, (held) => ({ ...held, state: { ...held.state, ...error } }))
    this.#announceChange(task)
    notifyOfTask(this.services, task, work, 'error', reason)
  }

  /** A run that waits for its user, or never ends, would hold up all later ones without a word. */
  async #tellOfDelay(task: StoredTask, work: TaskWork, time: ServerText): Promise<void> {
    const run = this.store.find(task.projectId, task.id)?.run
    if (!run) return
    const isWaiting = await this.runs.waitsForUser(run)
    const needsUser = isWaiting || Date.now() - run.startedAt > longestWork
    const reason: ServerText = { key: isWaiting ? 'server.task.formerWaits' : 'server.task.formerWorks', values: { time } }
    await this.store.change(task, (held) => ({
      ...withoutDue(held),
      state: { ...held.state, ...wordError(reason) },
      run: held.run && { ...held.run, hasToldOfDelay: needsUser || held.run.hasToldOfDelay },
    }))
    this.#announceChange(task)
    if (needsUser && !run.hasToldOfDelay) notifyOfTask(this.services, task, work, 'error', reason, run)
  }

  /** Open pages show the next run and why the last one didn't begin. */
  #announceChange({ projectId }: StoredTask): void {
    this.services.notices.publish('morvalen:scheduled-tasks-changed', { projectId })
  }

  async #skip(task: StoredTask, work: TaskWork, reason: ServerText, lastStatus: 'skipped' | 'failed' = 'skipped'): Promise<void> {
    await this.store.change(task, (held) => ({ ...withoutDue(held), state: { ...held.state, lastStatus, ...wordError(reason) } }))
    this.services.notices.publish('morvalen:scheduled-task-ran', {
      projectId: task.projectId,
      taskId: task.id,
      ranAt: Date.now(),
      status: 'error',
    })
    notifyOfTask(this.services, task, work, 'error', reason)
  }
}

function momentOf(time: number, { schedule }: TaskWork): ServerText {
  return { time, timezone: schedule.timezone }
}

/** The same time doesn't come again when the clock was put back a little. */
function findNextRun({ lastDueAt = 0 }: StoredTask, { schedule }: TaskWork, now: number): number | undefined {
  const from = lastDueAt > now && lastDueAt - now < clockCorrection ? lastDueAt : now
  return nextRuns(schedule, from)[0]
}
