import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import type { GoalMetadata } from '../../../src/contract/sessions'
import { recognizeServerText, serverTexts } from '../../../src/contract/server-texts'
import { readSetting } from '../../../src/contract/settings'
import { oneAtATimeByKey } from '../../../src/lib/in-turn'
import { wrapSystemNote } from '../../../src/lib/prompt/agent-notes'
import { HttpFailure } from '../../http/failure'
import { askOpenCode, isSessionGone, readIfKnown, readOpenCodeData, sessionPath } from '../../opencode/ask-opencode'
import type { OpenCodeEvent } from '../../opencode/link/open-code-link'
import { assertReceiver } from '../../opencode/sessions/receivers'
import type { LeftItem } from '../../queue/queue-book'
import type { ServicesWith } from '../../services'
import { isForgotten } from '../../sessions/forgotten'
import { goalOf } from '../../sessions/session-book'
import { syncSessionKnowledge } from '../../sessions/session-knowledge'
import { wasCutOff } from '../../opencode/sessions/cut-off'
import { beginGoal } from './begin-goal'
import { judgeGoal, NoJudge, type Verdict } from './judge-goal'
import { countTokens, isAnswer, readMessagesSince } from '../../opencode/sessions/read-turns'
import { writeOutObjective } from './write-out-objective'

/** Whoever has something to say to a session that has just ended its turn comes first. */
const quietTime = 1_500
/** After this many turns without progress the agent is left alone. */
const mostIdleTurns = 3
const judgementRetries = [15_000, 60_000]

const activeGoalOf = (metadata: Record<string, unknown>): GoalMetadata | null => {
  const goal = goalOf(metadata)
  return goal?.status === 'active' ? goal : null
}

/** What a turn has led to, once nothing of it is under way any more. */
type Rest = { session: SessionInfo; messages: SessionMessageInfo[]; newestId: string }

/** `isNewTurn`: the agent has answered since the goal was judged last. */
type Turn = { objective: string; isNewTurn: boolean }

/**
 * Looks after each turn whether the session's goal is reached, and tells the agent to go on while it is not. A goal ends with its budget,
 * with its last turn, without progress, or when the user takes a hand in the session.
 */
export class GoalChecker {
  readonly #inTurn = oneAtATimeByKey()
  readonly #timers = new Map<string, NodeJS.Timeout>()
  readonly #failures = new Map<string, number>()

  constructor(private readonly services: ServicesWith<'routing' | 'knowledge'>) {
    const { openCode, sessions, notifier, queues, onClose } = services
    // The turns of a goal are no news, its end is.
    notifier.keepQuietWhile((sessionId) => this.#isOn && activeGoalOf(sessions.metadata(sessionId)) !== null)
    openCode.onEvent((event) => this.#hear(event))
    openCode.onGap(() => this.#considerAll())
    queues.onLeft((left) => this.#hearLeft(left))
    sessions.onMetadata((sessionId, metadata, before) => this.#hearOfGoal(sessionId, activeGoalOf(metadata), before))
    onClose(() => this.#timers.forEach((timer) => clearTimeout(timer)))
    void this.#pauseForgotten()
      .then(() => openCode.waitUntilReady(60_000))
      .then(() => this.#considerAll())
  }

  get #isOn(): boolean {
    return readSetting(this.services.settings.read(), 'sessionGoalEnabled')
  }

  async #pauseForgotten(): Promise<void> {
    const statusReason = serverTexts['server.goal.forgotten']
    await Promise.all(
      this.#listActive().map(async (sessionId) => {
        const goal = activeGoalOf(this.services.sessions.metadata(sessionId))
        if (goal && isForgotten(goal.updatedAt)) await this.#pause(sessionId, statusReason)
      }),
    )
  }

  #hear({ type, data }: OpenCodeEvent): void {
    const sessionId = String(data.sessionID)
    const isEnd = /^session\.execution\.(succeeded|failed|interrupted)$/.test(type)
    if (type === 'session.execution.interrupted' && data.reason === 'user') void this.#pause(sessionId, 'aborted')
    else if (type === 'session.revert.staged') void this.#pause(sessionId, 'reverted')
    // The session may have been that of a sub-agent that others wait for.
    else if (isEnd) this.#considerAll()
  }

  #hearLeft({ sessionId, item: { id, goal }, promptId }: LeftItem): void {
    if (promptId === null) return this.#considerSoon(sessionId)
    if (goal)
      beginGoal(this.services, sessionId, { id, promptId, ...goal }).catch((error: unknown) =>
        this.#warn('The goal of a message got lost', error),
      )
  }

  #hearOfGoal(sessionId: string, goal: GoalMetadata | null, before: Record<string, unknown>): void {
    if (!goal) return
    const former = goalOf(before)
    const write =
      former?.id !== goal.id ? this.#begin(sessionId, goal) : former.status !== 'active' ? this.#resume(sessionId, goal) : undefined
    write?.catch((error: unknown) => this.#warn('A goal could not be taken up', error))
  }

  #warn(message: string, error: unknown): void {
    this.services.log.warn('goals', message, error)
  }

  /** What was said before the goal counts for nothing. */
  async #begin(sessionId: string, goal: GoalMetadata): Promise<void> {
    // The first turn of the goal may be over by now.
    if (goal.lastAccountedMessageID) return this.#considerSoon(sessionId)
    const lastAccountedMessageID = await this.#findNewest(sessionId)
    if (lastAccountedMessageID) await this.#write(sessionId, goal, { lastAccountedMessageID })
  }

  async #resume(sessionId: string, goal: GoalMetadata): Promise<void> {
    // What a fork has taken over was counted where it comes from.
    const lastAccountedMessageID = goal.lastAccountedMessageID || (await this.#findNewest(sessionId))
    await this.#write(sessionId, goal, { lastAccountedMessageID, turnsBefore: goal.turnsUsed, blockedStreak: 0 })
    this.#considerSoon(sessionId)
  }

  /** Empty: nothing has been said yet. */
  async #findNewest(sessionId: string): Promise<string> {
    const [newest] = await readOpenCodeData<SessionMessageInfo[]>(
      this.services.openCode,
      `${sessionPath(sessionId)}/message?limit=1&order=desc`,
      null,
    )
    return newest?.id ?? ''
  }

  async #pause(sessionId: string, statusReason: string): Promise<void> {
    const goal = activeGoalOf(this.services.sessions.metadata(sessionId))
    if (goal)
      await this.#write(sessionId, goal, { status: 'paused', statusReason }).catch((error: unknown) =>
        this.#warn('A goal could not be paused', error),
      )
  }

  /** False when the goal is another one by now, or the user has paused it. */
  async #write(sessionId: string, { id }: GoalMetadata, change: Partial<GoalMetadata>): Promise<boolean> {
    const { sessions } = this.services
    if (activeGoalOf(sessions.metadata(sessionId))?.id !== id) return false
    try {
      await sessions.patchMetadata(sessionId, { morvalen: { goal: { ...change, updatedAt: Date.now() } } }, id)
      return true
    } catch (error) {
      // Somebody is just removing it.
      if (error instanceof HttpFailure && error.fields.code === 'CHANGED') return false
      throw error
    }
  }

  // ---- looking

  #listActive(): string[] {
    return this.services.sessions.listWhere((metadata) => activeGoalOf(metadata) !== null)
  }

  #considerAll(): void {
    for (const sessionId of this.#listActive()) this.#considerSoon(sessionId)
  }

  #considerSoon(sessionId: string, wait = quietTime): void {
    clearTimeout(this.#timers.get(sessionId))
    this.#timers.set(
      sessionId,
      setTimeout(() => {
        this.#timers.delete(sessionId)
        void this.#inTurn(sessionId, () => this.#check(sessionId)).catch((error) => this.#handleFailure(sessionId, error))
      }, wait).unref(),
    )
  }

  async #handleFailure(sessionId: string, error: unknown): Promise<void> {
    const { openCode } = this.services
    const goal = activeGoalOf(this.services.sessions.metadata(sessionId))
    // Whoever comes back has all of them looked at.
    if (!goal || !openCode.state().ready || (await isSessionGone(openCode, sessionId))) return
    const failures = this.#failures.get(sessionId) ?? 0
    const wait = error instanceof NoJudge ? undefined : judgementRetries[failures]
    this.#failures.set(sessionId, failures + 1)
    if (wait) return this.#considerSoon(sessionId, wait)
    this.#failures.delete(sessionId)
    await this.#end(sessionId, goal, { status: 'paused', statusReason: (error as Error).message })
  }

  async #check(sessionId: string): Promise<void> {
    const { openCode, sessions, folders } = this.services
    const goal = this.#isOn ? activeGoalOf(sessions.metadata(sessionId)) : null
    const rest = goal && (await this.#readRest(sessionId, goal))
    if (!goal || !rest) return
    const { session, messages, newestId } = rest
    const isNewTurn = messages.some(isAnswer)
    // A goal whose first message never got through has nothing to go on with, unless the user says so.
    const isUntouched = !isNewTurn && goal.turnsUsed === 0 && goal.turnsBefore === undefined && goal.blockedStreak === 0
    if (isUntouched && !(await this.#wasCutOff(session, newestId))) return
    // Taken up again, or the word to go on got lost: the last turn has been counted, and is judged anew.
    const judged = isNewTurn ? messages : await readMessagesSince(openCode, sessionId, '', 1)
    const used = {
      tokensUsed: goal.tokensUsed + (isNewTurn ? await countTokens(openCode, sessionId, messages) : 0),
      turnsUsed: goal.turnsUsed + (isNewTurn ? 1 : 0),
    }
    const objective = await this.#readObjective(sessionId, goal, session)
    const [verdict] = await Promise.all([this.#judge(session, objective, judged), folders.prepare(session.location.directory)])
    // Meanwhile the user may have written another objective, or another budget.
    if (activeGoalOf(sessions.metadata(sessionId))?.updatedAt !== goal.updatedAt) return this.#considerSoon(sessionId)
    // The user, or a message that waited, may have gone on with the session meanwhile: that turn is judged itself.
    if ((await this.#readRest(sessionId, goal))?.newestId !== newestId) return
    this.#failures.delete(sessionId)
    const counted = { ...goal, ...used, lastAccountedMessageID: newestId, note: verdict.note, ...judgeOf(verdict) }
    await this.#follow(sessionId, counted, verdict, { objective, isNewTurn })
  }

  /** The agent has begun with this prompt, and ended before it could answer. */
  async #wasCutOff({ id, outcome, time }: SessionInfo, promptId: string): Promise<boolean> {
    if (outcome === undefined || outcome === 'succeeded') return false
    // Behind it stands that its run has ended.
    const messages = await readOpenCodeData<SessionMessageInfo[]>(
      this.services.openCode,
      `${sessionPath(id)}/message?limit=3&order=desc`,
      null,
    )
    const newest = messages.find(({ type }) => type !== 'idle')
    return newest?.type === 'user' && newest.id === promptId && (time.idle ?? 0) > newest.time.created
  }

  /** Null while something is under way or waits, or when nothing has been done yet. */
  async #readRest(sessionId: string, goal: GoalMetadata): Promise<Rest | null> {
    const { openCode, sessions, activity, queues } = this.services
    if (activeGoalOf(sessions.metadata(sessionId))?.id !== goal.id || queues.queueOf(sessionId).items.length > 0) return null
    const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)
    // In an isolated space that stands still the goal rests, too.
    if (!openCode.state(session.location.directory).ready) return null
    await assertReceiver(openCode, session)
    if ((await activity.stateOf(sessionId)) !== 'resting') return null
    if ((await activity.statuses()).pending[sessionId]) return null
    const hindrance = session.revert ? 'reverted' : sessions.isArchived(session) ? 'archived' : null
    if (hindrance) return this.#pause(sessionId, hindrance).then(() => null)
    const messages = await readMessagesSince(openCode, sessionId, goal.lastAccountedMessageID)
    return { session, messages, newestId: messages.find(({ type }) => type !== 'idle')?.id ?? goal.lastAccountedMessageID }
  }

  async #judge(session: SessionInfo, objective: string, messages: SessionMessageInfo[]): Promise<Verdict> {
    const stuck = (note: string, missing: string): Verdict => ({ verdict: 'stuck', note, missing, providerID: '', modelID: '' })
    // Whatever it has done by then, it was not done with it.
    const readNewest = () => readMessagesSince(this.services.openCode, session.id, '', 1)
    if (session.outcome === 'interrupted' || (await wasCutOff(readNewest)))
      return stuck(serverTexts['server.goal.cutOff'], 'The last turn was cut off before its end.')
    if (session.outcome === 'failed')
      return stuck(messages.find(isAnswer)?.error?.message ?? serverTexts['server.task.agentFailed'], 'The last turn failed.')
    return judgeGoal(this.services, session, objective, messages)
  }

  async #readObjective(sessionId: string, { objective, plan, promptId }: GoalMetadata, session: SessionInfo): Promise<string> {
    const { sessions, knowledge, openCode } = this.services
    const whole =
      plan &&
      (await knowledge.contexts.readPlan(plan.projectId, plan.planId).catch((error: unknown) => {
        if (error instanceof HttpFailure && error.status === 404) return null
        throw error
      }))
    if (whole) return `Carry out this plan completely.\n\n${whole.raw}`
    // Of a long prompt the objective is only the beginning.
    const prompt = promptId ? await this.#findPrompt(session, promptId) : null
    if (prompt !== null) return prompt
    return writeOutObjective(openCode, session.location.directory, objective || sessions.goalObjective(sessionId) || '')
  }

  /** A fork has taken the goal over, but its messages are copies with ids of their own: the prompt is asked for where it was written. */
  async #findPrompt({ id, fork }: SessionInfo, promptId: string): Promise<string | null> {
    const { openCode } = this.services
    const prompt = await readIfKnown<SessionMessageInfo>(openCode, `${sessionPath(id)}/message/${encodeURIComponent(promptId)}`)
    if (prompt) return prompt.type === 'user' ? prompt.text : null
    const origin = fork && (await readIfKnown<SessionInfo>(openCode, sessionPath(fork.sessionID)))
    return origin ? this.#findPrompt(origin, promptId) : null
  }

  // ---- what follows

  async #follow(sessionId: string, goal: GoalMetadata, { verdict, note, missing }: Verdict, { objective, isNewTurn }: Turn): Promise<void> {
    if (verdict === 'done') return this.#end(sessionId, goal, { status: 'complete', statusReason: '' })
    // An agent that doesn't answer would be told to go on for ever.
    const blockedStreak = verdict === 'stuck' || !isNewTurn ? goal.blockedStreak + 1 : 0
    const hindrance = isNewTurn ? note || missing : serverTexts['server.goal.unanswered']
    const mostTurns = readSetting(this.services.settings.read(), 'sessionGoalMaxTurns')
    const { tokenBudget, tokensUsed, turnsUsed, turnsBefore = 0 } = goal
    const limit =
      tokenBudget && tokensUsed >= tokenBudget
        ? serverTexts['server.goal.tokensUsed']
        : turnsUsed - turnsBefore >= mostTurns
          ? serverTexts['server.goal.turnsUsed']
          : null
    if (limit) return this.#end(sessionId, goal, { status: 'budgetLimited', statusReason: limit, blockedStreak })
    if (blockedStreak >= mostIdleTurns) return this.#end(sessionId, goal, { status: 'blocked', statusReason: hindrance, blockedStreak })
    // This may take a while, in which the user pauses the goal.
    await syncSessionKnowledge(this.services, sessionId).catch(() => {})
    if (!(await this.#write(sessionId, goal, { ...countsOf(goal), blockedStreak }))) return
    const text = [
      'The goal of this session is not reached yet. Go on working towards it.',
      missing && `What is left: ${missing}`,
      verdict === 'stuck' && 'The last turn brought no progress: try another way, or say plainly what only the user can do.',
      `The goal: ${objective}`,
    ]
    await this.services.routing.returnAgent(sessionId)
    await askOpenCode(this.services.openCode, `${sessionPath(sessionId)}/synthetic`, {
      method: 'POST',
      body: {
        text: wrapSystemNote(text.filter(Boolean).join('\n\n')),
        description: missing || 'Go on',
        metadata: { source: 'morvalen-goal', goalId: goal.id },
        resume: true,
      },
    })
  }

  /** Nobody was told of the single turns. */
  async #end(
    sessionId: string,
    goal: GoalMetadata,
    change: Pick<GoalMetadata, 'status' | 'statusReason'> & Partial<GoalMetadata>,
  ): Promise<void> {
    if (!(await this.#write(sessionId, goal, { ...countsOf(goal), ...change }))) return
    const isReached = change.status === 'complete'
    this.services.notifier.tell(
      isReached ? 'completion' : 'question',
      sessionId,
      isReached ? goal.note : recognizeServerText(change.statusReason),
    )
  }
}

function countsOf(goal: GoalMetadata): Partial<GoalMetadata> {
  const { tokensUsed, turnsUsed, lastAccountedMessageID, note, evaluationProviderID, evaluationModelID } = goal
  return { tokensUsed, turnsUsed, lastAccountedMessageID, note, evaluationProviderID, evaluationModelID }
}

function judgeOf({ providerID, modelID }: Verdict): Partial<GoalMetadata> {
  return providerID ? { evaluationProviderID: providerID, evaluationModelID: modelID } : {}
}
