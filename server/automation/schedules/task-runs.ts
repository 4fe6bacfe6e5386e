import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import type { QueueItem } from '../../../src/contract/message-queue'
import { chatsProjectId } from '../../../src/contract/projects'
import { type TaskRun, type TaskState, wordError } from '../../../src/contract/scheduled-tasks'
import { recognizeServerText, serverTexts } from '../../../src/contract/server-texts'
import { spaceIdOfDirectory } from '../../../src/contract/space-folders'
import { goalInstruction } from '../../../src/contract/session-goals'
import type { GoalMetadata, MorvalenMetadata } from '../../../src/contract/sessions'
import { readSetting } from '../../../src/contract/settings'
import { createSessionId } from '../../../src/lib/message-id'
import { wrapSystemNote } from '../../../src/lib/prompt/agent-notes'
import { HttpFailure } from '../../http/failure'
import { isSessionGone, readIfKnown, readOpenCodeData, sessionPath } from '../../opencode/ask-opencode'
import { scopeOf } from '../../permissions/mode-book'
import { findProject } from '../../projects/known-projects'
import { type ProjectPlace, requireProject } from '../../projects/project-of-folder'
import type { TypedPrompt } from '../../prompts/prompts'
import type { LeftItem } from '../../queue/queue-book'
import { requireCommand } from '../../queue/send-item'
import type { Services } from '../../services'
import { isForgotten } from '../../sessions/forgotten'
import { goalOf } from '../../sessions/session-book'
import { beginGoal } from '../goals/begin-goal'
import { wasCutOff } from '../../opencode/sessions/cut-off'
import { chooseAgent } from './choose-agent'
import { requireApproval } from './loop-approval'
import { isLoopTask, requireLoopFile } from './loop-files'
import { parseModelName } from './model-name'
import { notifyOfTask } from './notify-of-task'
import { type StoredRun, type StoredTask, type TaskStore, type TaskWork, withNextRun, withoutDue } from './task-store'

type Outcome = Pick<TaskState, 'lastStatus' | 'lastError' | 'lastErrorText'>

/** A prompt that OpenCode has taken, and that nobody has answered after this time, is done with. */
const longestSilence = 60_000
/** In milliseconds. Another OpenCode, which doesn't know the session, may answer for a while. */
const longestAbsence = 10 * 60_000
/** In milliseconds. A prompt that waits for so long although its session is at rest does so for its user. */
const longestWait = 5 * 60_000

const archived: Outcome = { lastStatus: 'cancelled', ...wordError({ key: 'server.task.sessionArchived' }) }

/** Begins the runs of scheduled tasks and follows them to their end, also over restarts of this server. */
export class TaskRuns {
  /** By run: whether something has happened since somebody began to look at it. */
  readonly #looking = new Map<string, { isOutdated: boolean }>()
  /** Runs that were begun since this server was started. */
  readonly #begun = new Set<string>()
  /** Runs that the user has stopped. */
  readonly #stopped = new Set<string>()
  /** By run: since when OpenCode doesn't know its session. */
  readonly #missed = new Map<string, number>()
  /** By run: since when its prompt waits in a session at rest. In the moment after a turn it is only about to go out. */
  readonly #heldUp = new Map<string, number>()

  constructor(
    private readonly services: Services,
    private readonly store: TaskStore,
  ) {
    services.queues.onLeft((left) => {
      this.#hearLeft(left).catch((error: unknown) => this.#warn('A run that began could not be written down', error))
    })
    services.openCode.onEvent(({ type, data }) => {
      if (type === 'session.execution.interrupted' && data.reason === 'user') this.#noteStop(String(data.sessionID))
      if (type === 'session.deleted')
        for (const { run } of store.list()) if (run?.sessionId === data.sessionID) this.#missed.set(run!.id, 0)
      // The session may have been that of a sub-agent.
      if (/^session\.(execution\.(succeeded|failed|interrupted)|deleted)$/.test(type)) this.lookAtAll()
    })
    // During a gap in the events a run may have ended, and so may OpenCode itself.
    services.openCode.onGap(() => this.lookAtAll())
    // The goal of the session may have ended.
    services.sessions.onMetadata((sessionId) => this.lookAtAll(sessionId))
  }

  #warn(message: string, error: unknown): void {
    this.services.log.warn('schedules', message, error)
  }

  #noteStop(sessionId: string): void {
    for (const task of this.store.list()) {
      const { run } = task
      if (run?.sessionId !== sessionId || !run.deliveredAt) continue
      this.#stopped.add(run.id)
      this.store
        .change(task, (held) => withRun(held, run, { isStopped: true }))
        .catch((error: unknown) => this.#warn('A stop could not be written down', error))
    }
  }

  // ---- beginning

  /** Resolves when the prompt waits in the session's queue. `cutOff`: the run that this one makes up for; `requestId`: of the user who asks for it. */
  async begin(
    task: StoredTask,
    work: StoredRun['work'],
    project: ProjectPlace,
    { cutOff, requestId }: { cutOff?: StoredRun; requestId?: string } = {},
  ): Promise<TaskRun> {
    const isTarget = work.targetSessionId !== ''
    const session = isTarget ? await this.#requireTarget(task, work) : null
    const directory = session?.location.directory ?? (await this.#prepareDirectory(project))
    const { name, targetSessionId, execution } = work
    const sessionId = session?.id ?? createSessionId()
    const run: StoredRun = {
      id: randomUUID(),
      sessionId,
      directory,
      startedAt: Date.now(),
      work: { name, targetSessionId, execution },
      ...(cutOff && { isRepeated: true }),
    }
    this.#begun.add(run.id)
    const held = await this.store.change(task, (stored) => {
      if (stored.run && stored.run.id !== cutOff?.id) throw busy(stored.run)
      const { nextRunAt } = stored.state
      return {
        ...withoutDue(stored),
        run,
        asked: requestId === undefined ? undefined : { requestId, sessionId, directory },
        state: { lastStatus: isTarget ? 'queued' : 'running', lastRunAt: run.startedAt, lastSessionId: sessionId, nextRunAt },
      }
    })
    const gone = new HttpFailure(404, 'This task is gone.', { code: 'gone' })
    if (!held) throw gone
    try {
      await this.#sendPrompt(task, run, requestId !== undefined)
      // Deleted in this moment, its prompt and its rights would stay.
      if (!this.store.find(task.projectId, task.id)) {
        await this.callOff({ ...held, run })
        throw gone
      }
    } catch (error) {
      if (!isTarget) await this.services.openCode.request(sessionPath(run.sessionId), { method: 'DELETE' }).catch(() => {})
      const lastSessionId = isTarget ? run.sessionId : task.state.lastSessionId
      await this.store.change(task, ({ asked: _none, ...stored }) => ({ ...stored, state: { ...stored.state, lastSessionId } }))
      await this.#end(task, run, { lastStatus: 'failed', ...wordError((error as Error).message) })
      throw error
    }
    this.#announce(task, run, 'running')
    return { sessionId, directory }
  }

  /** Made again for the same run, it changes nothing. */
  async #sendPrompt(task: StoredTask, run: StoredRun, isAsked = false): Promise<void> {
    const { prompts, spaces, openCode } = this.services
    const { name, targetSessionId, execution } = run.work
    const isTarget = targetSessionId !== ''
    const { goalEnabled, goalTokenBudget, permissionAutoAccept } = execution
    const prompt: TypedPrompt = {
      text: execution.prompt,
      ...this.#chooseModel(task, execution, isTarget),
      notes: goalEnabled ? [wrapSystemNote(goalInstruction(goalTokenBudget))] : [],
      scheduledTask: { projectId: task.projectId, taskId: task.id },
      requestId: run.id,
    }
    // A space in which nothing happens is stopped after some hours, and the next run may be a day away.
    const spaceId = spaceIdOfDirectory(run.directory)
    if (spaceId !== null && spaces.isEnabled) await spaces.start(spaceId)
    // After its start OpenCode may not know all commands yet. A run that is due waits for them in the queue, a user for nothing.
    if (isAsked) await requireCommand(openCode, run.directory, execution.prompt)
    if (isTarget) return void (await prompts.send(run.sessionId, prompt))
    // Other projects may have a file of the same name.
    const taskId = isLoopTask(task.id) ? `${task.projectId} ${task.id}` : task.id
    const metadata = { morvalen: { kind: 'scheduled', taskId } satisfies MorvalenMetadata }
    const permissionMode = permissionAutoAccept ? ('auto' as const) : undefined
    if (permissionMode) await this.store.change(task, (held) => withRun(held, run, { formerMode: null }))
    await prompts.start({ id: run.sessionId, directory: run.directory, title: name, metadata, permissionMode, prompt })
  }

  /** Rejects when the run can't begin there. A task whose target is gone for good is switched off. */
  async #requireTarget(task: StoredTask, { targetSessionId, execution }: StoredRun['work']): Promise<SessionInfo> {
    const { openCode, sessions } = this.services
    const session = await readIfKnown<SessionInfo>(openCode, sessionPath(targetSessionId))
    // Another OpenCode may have answered for a while. When it was deleted, the next run finds the same.
    if (!session && (!task.isTargetUnknown || isOnlyRun(task))) {
      await this.store.change(task, (held) => ({ ...held, isTargetUnknown: true }))
      throw new HttpFailure(409, serverTexts['server.task.sessionUnknown'], { code: 'task-session-unknown' })
    }
    if (!session || sessions.isArchived(session)) {
      await this.store.change(task, (held) => ({ ...withNextRun(held, undefined), enabled: false, isTargetUnknown: undefined }))
      throw new HttpFailure(409, serverTexts['server.task.targetGone'], { code: 'task-session-gone' })
    }
    if (task.isTargetUnknown) await this.store.change(task, (held) => ({ ...held, isTargetUnknown: undefined }))
    const goal = goalOf(sessions.metadata(targetSessionId))
    if (execution.goalEnabled && goal && goal.status !== 'complete') {
      throw new HttpFailure(409, serverTexts['server.task.targetHasGoal'], { code: 'task-has-goal' })
    }
    return session
  }

  async #prepareDirectory({ id, path }: ProjectPlace): Promise<string> {
    if (id !== chatsProjectId) return path
    const day = new Date().toLocaleDateString('sv')
    const directory = join(path, day, `session-${randomUUID()}`)
    await mkdir(directory, { recursive: true })
    return directory
  }

  /** A target keeps what it has where the task names nothing. */
  #chooseModel({ id, projectId }: StoredTask, execution: TaskWork['execution'], isTarget: boolean): Pick<TypedPrompt, 'model' | 'agent'> {
    const { useDefaults, providerID, modelID, variant } = execution
    const agent = chooseAgent(this.services.settings, projectId, execution, isLoopTask(id))
    if (!useDefaults) return { model: { providerID, modelID, variant }, agent }
    if (isTarget) return {}
    const stored = this.services.settings.read()
    const project = findProject(this.services.settings, projectId)
    const [projectModel, ownModel] = [parseModelName(project?.defaultModel), parseModelName(readSetting(stored, 'defaultModel'))]
    const model = projectModel
      ? { ...projectModel, variant: projectModel.variant ?? project?.defaultVariant }
      : ownModel && { ...ownModel, variant: ownModel.variant ?? (readSetting(stored, 'defaultVariant') || undefined) }
    return { model: model ?? undefined, agent }
  }

  // ---- on the way

  async #hearLeft({ sessionId, item: { scheduledTask }, promptId, failure }: LeftItem): Promise<void> {
    const task = scheduledTask && this.store.find(scheduledTask.projectId, scheduledTask.taskId)
    const run = task?.run
    if (!run || run.sessionId !== sessionId) return
    if (failure !== undefined) {
      await this.#end(task, run, { lastStatus: 'error', ...wordError(failure) })
      return notifyOfTask(this.services, task, run.work, 'error', recognizeServerText(failure), run)
    }
    if (promptId === null) return this.#end(task, run, { lastStatus: 'cancelled', ...wordError({ key: 'server.task.takenFromQueue' }) })
    await this.#noteDelivery(task, run, promptId)
    this.lookAtAll()
  }

  /** What the user allowed the task holds in their own chat only from here on. */
  async #noteDelivery(task: StoredTask, run: StoredRun, promptId: string | undefined): Promise<void> {
    const { permissionModes } = this.services
    const scope = scopeOf(run.directory)
    const { permissionAutoAccept, goalEnabled, prompt, goalTokenBudget } = run.work.execution
    const takesMode = permissionAutoAccept && run.formerMode === undefined
    const formerMode = takesMode ? (permissionModes.modeOf(scope, run.sessionId) ?? null) : run.formerMode
    const goalId =
      goalEnabled && readSetting(this.services.settings.read(), 'sessionGoalEnabled') ? (run.goalId ?? randomUUID()) : undefined
    await this.store.change(task, (held) => ({
      ...withRun(held, run, { deliveredAt: Date.now(), promptId, formerMode, goalId }),
      state: { ...held.state, lastStatus: 'running' },
    }))
    if (takesMode) await permissionModes.change(scope, run.sessionId, 'auto')
    if (goalId && goalOf(this.services.sessions.metadata(run.sessionId))?.id !== goalId) {
      await beginGoal(this.services, run.sessionId, {
        id: goalId,
        objective: prompt,
        tokenBudget: goalTokenBudget ?? null,
        promptId: promptId ?? null,
      })
    }
  }

  /** A paused or deleted task has nothing to say any more: its prompt leaves the queue. What is at work already goes on. */
  async callOff({ projectId, id, run }: StoredTask): Promise<void> {
    if (!run || run.deliveredAt) return
    await this.services.queues.change(run.sessionId, (queue) => {
      const items = queue.items.filter(({ scheduledTask }) => !isOf({ projectId, id }, scheduledTask))
      return items.length === queue.items.length ? queue : { ...queue, items }
    })
  }

  /** Of a task that is being deleted nobody follows the run any more. */
  async letGo(task: StoredTask): Promise<void> {
    await this.callOff(task)
    if (task.run) await this.#returnMode(task.run)
  }

  // ---- the end

  lookAtAll(sessionId?: string): void {
    for (const task of this.store.list()) {
      if (task.run && (!sessionId || task.run.sessionId === sessionId)) this.#follow(task, task.run)
    }
  }

  #follow(task: StoredTask, run: StoredRun): void {
    const running = this.#looking.get(run.id)
    if (running) running.isOutdated = true
    if (running) return
    const look = { isOutdated: false }
    this.#looking.set(run.id, look)
    this.#look(task, run)
      .catch((error: unknown) => {
        if (this.services.openCode.state().ready) this.#warn('A run could not be followed', error)
      })
      .finally(() => {
        this.#looking.delete(run.id)
        if (look.isOutdated) this.lookAtAll(run.sessionId)
      })
  }

  async #look(task: StoredTask, run: StoredRun): Promise<void> {
    const { openCode, sessions, activity, spaces } = this.services
    if (!run.deliveredAt) return this.#lookIntoQueue(task, run)
    if (await isSessionGone(openCode, run.sessionId)) {
      const missedAt = this.#missed.get(run.id) ?? Date.now()
      this.#missed.set(run.id, missedAt)
      if (Date.now() - missedAt < longestAbsence) return
      return this.#end(task, run, { lastStatus: 'cancelled', ...wordError({ key: 'server.task.sessionDeleted' }) })
    }
    this.#missed.delete(run.id)
    // The answer is looked for first: found after a look at a session that was about to begin, it would seem to be over.
    const hasAnswered = await this.#hasAnswered(run)
    if ((await activity.stateOf(run.sessionId)) !== 'resting') return
    const endArchived = () => this.#end(task, run, archived)
    if (sessions.archivedAt(run.sessionId) !== null) return endArchived()
    if (!hasAnswered) return
    const goal = goalOf(sessions.metadata(run.sessionId))
    // Without a checker nobody goes on with it.
    if (run.goalId && goal?.id === run.goalId && readSetting(this.services.settings.read(), 'sessionGoalEnabled')) {
      if (goal.status !== 'active') await this.#end(task, run, outcomeOfGoal(goal))
      return
    }
    const isCutOff = await wasCutOff(() => this.#readNewest(run))
    // The user may have gone on with it meanwhile.
    if (isCutOff && (await activity.stateOf(run.sessionId)) !== 'resting') return
    const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(run.sessionId), null)
    // When this server ends with an isolated space, what is kept of the chat there may be older than the run.
    const isOutdated = !openCode.state(run.directory).ready && (session.time.idle ?? 0) < run.deliveredAt
    const outcome = isCutOff || isOutdated ? 'interrupted' : session.outcome
    // It was cut off with its isolated space, which may only be starting anew.
    if (outcome === 'interrupted' && !openCode.state(run.directory).ready) {
      if (spaces.isStopped(run.directory))
        await this.#end(task, run, { lastStatus: 'cancelled', ...wordError({ key: 'server.task.stopped' }) })
      return
    }
    const newest = outcome === 'failed' ? await this.#readNewest(run) : []
    const error = newest.find((message) => message.type === 'assistant')?.error?.message
    if (outcome === 'failed') await this.#end(task, run, { lastStatus: 'error', ...wordError(error ?? { key: 'server.task.agentFailed' }) })
    // Users archive sessions in their terminals, too, also while nobody hears of it here.
    else if (outcome === 'interrupted' && sessions.isArchived(session)) await endArchived()
    else if (outcome === 'interrupted') await this.#endInterrupted(task, run)
    else await this.#end(task, run, { lastStatus: 'success' })
  }

  /** What nobody has stopped was cut off, as by a crash: it begins once more. */
  async #endInterrupted(task: StoredTask, run: StoredRun): Promise<void> {
    const held = this.store.find(task.projectId, task.id)
    const isStopped = this.#stopped.has(run.id) || held?.run?.isStopped
    if (isStopped) return this.#end(task, run, { lastStatus: 'cancelled', ...wordError({ key: 'server.task.stopped' }) })
    if (run.isRepeated || isForgotten(run.startedAt))
      return this.#end(task, run, { lastStatus: 'error', ...wordError({ key: 'server.task.opencodeEnded' }) })
    try {
      await this.#returnMode(held?.run ?? run)
      if (isLoopTask(task.id)) await this.#checkLoop(task)
      await this.begin(task, run.work, await requireProject(this.services, task.projectId), { cutOff: run })
    } catch (error) {
      await this.#end(task, run, { lastStatus: 'failed', ...wordError((error as Error).message) })
    }
  }

  /** The server may have been stopped before it could send the prompt, or before it could note that it has. */
  async #lookIntoQueue(task: StoredTask, run: StoredRun): Promise<void> {
    if (this.services.sessions.archivedAt(run.sessionId) !== null) {
      // Nothing leaves its queue any more.
      await this.#end(task, run, archived)
      return this.callOff({ ...task, run })
    }
    const isInQueue = () => this.services.queues.queueOf(run.sessionId).items.some(({ scheduledTask }) => isOf(task, scheduledTask))
    const mayBeOnItsWay = this.#begun.has(run.id) && Date.now() - run.startedAt < longestSilence
    if (isInQueue()) return this.#tellOfWaiting(task, run)
    if (mayBeOnItsWay) return
    try {
      if (isLoopTask(task.id)) await this.#checkLoop(task)
      await this.#sendPrompt(task, run)
    } catch (error) {
      // OpenCode may be away. Whatever else is in the way stays there.
      if (this.services.openCode.state().ready) await this.#end(task, run, { lastStatus: 'failed', ...wordError((error as Error).message) })
      return
    }
    if (!isInQueue()) await this.#noteDelivery(task, run, undefined)
  }

  /** Whether it goes on only once its user does something: answers a question, say, or lets a queue go on that rests. */
  async waitsForUser({ id, sessionId, deliveredAt }: StoredRun): Promise<boolean> {
    const state = await this.services.activity.stateOf(sessionId).catch(() => 'working')
    const since = !deliveredAt && state === 'resting' ? (this.#heldUp.get(id) ?? Date.now()) : null
    if (since === null) this.#heldUp.delete(id)
    else this.#heldUp.set(id, since)
    return state === 'waiting' || (since !== null && Date.now() - since > longestWait)
  }

  /** It would hold up all later runs without a word. */
  async #tellOfWaiting(task: StoredTask, run: StoredRun): Promise<void> {
    if (run.hasToldOfDelay || !(await this.waitsForUser(run)) || Date.now() - run.startedAt < longestWait) return
    await this.store.change(task, (held) => withRun(held, run, { hasToldOfDelay: true }))
    notifyOfTask(this.services, task, run.work, 'error', { key: 'server.task.promptWaits' }, run)
  }

  /** What a file of the repository names may be another thing than when the run was begun. */
  async #checkLoop(task: StoredTask): Promise<void> {
    const project = await requireProject(this.services, task.projectId)
    await requireApproval(this.services, this.store, task, project, await requireLoopFile(project.path, task.id))
  }

  #readNewest({ sessionId }: StoredRun): Promise<SessionMessageInfo[]> {
    return readOpenCodeData<SessionMessageInfo[]>(this.services.openCode, `${sessionPath(sessionId)}/message?limit=50&order=desc`, null)
  }

  /** Or has ended without a word, as when it was cut off. A session rests also in the moment before it begins. */
  async #hasAnswered(run: StoredRun): Promise<boolean> {
    if (Date.now() - run.deliveredAt! > longestSilence) return true
    const newest = await this.#readNewest(run)
    const prompt = newest.findIndex(({ id }) => id === run.promptId)
    // OpenCode may have ended before it could name the prompt of a command. In a session of the run's own there is no other.
    const isNameless = prompt < 0 && run.work.targetSessionId === ''
    if (prompt < 0 && !isNameless) return false
    if (newest.slice(0, isNameless ? undefined : prompt).some(({ type }) => type === 'assistant')) return true
    const { outcome, time } = await readOpenCodeData<SessionInfo>(this.services.openCode, sessionPath(run.sessionId), null)
    return outcome !== undefined && (isNameless || (time.idle ?? 0) > newest[prompt]!.time.created)
  }

  async #end(task: StoredTask, run: StoredRun, outcome: Outcome): Promise<void> {
    await this.#returnMode(this.store.find(task.projectId, task.id)?.run ?? run)
    await this.store.change(task, ({ run: current, ...stored }) => {
      if (current?.id !== run.id) return { ...stored, run: current }
      const { lastRunAt, lastSessionId, nextRunAt } = stored.state
      return { ...stored, state: { lastRunAt, lastSessionId, nextRunAt, ...outcome } }
    })
    this.#announce(task, run, outcome.lastStatus === 'success' ? 'success' : 'error')
  }

  /** A mode that the user has chosen meanwhile stays. */
  async #returnMode({ directory, sessionId, formerMode }: StoredRun): Promise<void> {
    const { permissionModes } = this.services
    const scope = scopeOf(directory)
    if (formerMode !== undefined && permissionModes.modeOf(scope, sessionId) === 'auto')
      await permissionModes.change(scope, sessionId, formerMode)
  }

  #announce({ projectId, id }: StoredTask, run: StoredRun, status: 'running' | 'success' | 'error'): void {
    const { sessionId, startedAt } = run
    this.services.notices.publish('morvalen:scheduled-task-ran', { projectId, taskId: id, ranAt: startedAt, status, sessionId })
  }
}

function isOf({ projectId, id }: Pick<StoredTask, 'projectId' | 'id'>, scheduledTask: QueueItem['scheduledTask']): boolean {
  return scheduledTask?.projectId === projectId && scheduledTask.taskId === id
}

function withRun(task: StoredTask, run: StoredRun, change: Partial<StoredRun>): StoredTask {
  return task.run?.id === run.id ? { ...task, run: { ...task.run, ...change } } : task
}

/** A due run after which the task has no other. */
export function isOnlyRun({ dueAt, enabled }: StoredTask): boolean {
  return dueAt !== undefined && !enabled
}

export function busy(run: StoredRun): HttpFailure {
  // A session of its own begins at once.
  const isQueued = !run.deliveredAt && run.work.targetSessionId !== ''
  return new HttpFailure(409, 'Scheduled task is already running', { busy: isQueued ? 'queued' : 'running' })
}

function outcomeOfGoal({ status, statusReason }: GoalMetadata): Outcome {
  if (status === 'complete') return { lastStatus: 'success' }
  // Those of the user's own doing are single words.
  const isSentence = statusReason.endsWith('.')
  if (status === 'paused') return { lastStatus: 'cancelled', ...wordError(isSentence ? statusReason : { key: 'server.task.goalPaused' }) }
  return { lastStatus: 'error', ...wordError(statusReason || { key: 'server.task.goalMissed' }) }
}
