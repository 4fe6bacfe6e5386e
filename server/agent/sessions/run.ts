/*
 * Lets a player carry out one turn of a session, through a run object that starts steps, emits
 * events, asks for permissions and forms, and starts child sessions. The agent and model are read
 * before the player begins and again at each step, so a change of either takes effect with the
 * next step. The abort signal belongs to the execution, which can outlast the turn. Once the
 * player has ended or its time after an interrupt is up, the run is closed and its emit throws.
 */
import type { AgentInfo, ModelRef, SessionInfo, SessionMessageInfo } from '@opencode/client'
import { createHash } from 'node:crypto'
import type { FormDesk } from '../forms/form-desk'
import { ascendingId } from '../ids'
import type {
  Child,
  FormRequest,
  Kernel,
  PermissionAsk,
  PermissionOutcome,
  Run,
  RunInput,
  RunPlayer,
  SessionEventData,
  SessionEventType,
  Step,
} from '../kernel'
import type { Asker, PermissionDesk } from '../permissions/permission-desk'
import type { SnapshotStore } from '../snapshots/snapshot-store'
import { changesOfStep } from './close-open-work'
import { compactSession } from './compaction'
import type { Execution, Scheduler } from './scheduler'
import { findAssistant } from './session-state'
import type { StoredSession } from './stored-session'

/** How long a player may take to stop after an interrupt before the kernel goes on without it. */
const graceMilliseconds = 3_000

type RunServices = {
  kernel: Kernel
  permissions: PermissionDesk
  forms: FormDesk
  snapshots: SnapshotStore
  scheduler: Scheduler
}

export async function playTurn(
  play: RunPlayer,
  services: RunServices,
  session: StoredSession,
  input: RunInput,
  execution: Execution,
): Promise<void> {
  const run = new SessionRun(services, session, input, execution)
  // Must come before the player gets the run, since agent and model are unset until then. When the
  // agent is missing this throws and the player is never called.
  await run.refreshChoice()
  try {
    await stoppable(play(run), execution.signal)
  } finally {
    run.close()
  }
}

class SessionRun implements Run {
  readonly sessionID: string
  readonly signal: AbortSignal
  readonly #listeners: (() => void)[] = []
  #agent!: AgentInfo
  #model!: ModelRef
  #open = true

  constructor(
    private readonly services: RunServices,
    private readonly stored: StoredSession,
    readonly input: RunInput,
    private readonly execution: Execution,
  ) {
    this.sessionID = stored.id
    this.signal = execution.signal
  }

  get kernel(): Kernel {
    return this.services.kernel
  }

  get session(): SessionInfo {
    return this.stored.info
  }

  get directory(): string {
    return this.stored.info.location.directory
  }

  get agent(): AgentInfo {
    return this.#agent
  }

  get model(): ModelRef {
    return this.#model
  }

  messages(): SessionMessageInfo[] {
    return [...this.stored.state.messages]
  }

  emit<Type extends SessionEventType>(type: Type, data: SessionEventData<Type>): string {
    // Whatever a stopped player still wants to say would reopen what the kernel has closed.
    if (!this.#open) throw this.signal.reason ?? new Error('This run is over')
    return this.stored.emit(type, data)
  }

  async startStep(): Promise<Step> {
    await this.refreshChoice()
    const started = Date.now()
    // Taken before the step is announced, so that it shows the files as they were before the
    // player works on them in this step.
    const snapshot = await this.services.snapshots.takeQuickly(this.directory)
    // An interrupt may have come during the awaits above; no step is opened then.
    this.signal.throwIfAborted()
    this.#announceInstructions()
    const messageID = ascendingId('msg')
    this.emit('session.step.started', {
      assistantMessageID: messageID,
      agent: this.agent.id,
      model: this.model,
      started,
      ...(snapshot && { snapshot }),
    })
    return {
      messageID,
      end: async (result) => {
        // The changes are awaited before emit is entered, so a run that closes in the meantime
        // still makes it throw. Spread last, they win over fields of the same name in the result.
        this.emit('session.step.ended', { assistantMessageID: messageID, ...result, ...(await this.#changes(messageID)) })
        this.#reportUsage()
      },
      fail: async (error, usage) => {
        this.emit('session.step.failed', { assistantMessageID: messageID, error, ...usage, ...(await this.#changes(messageID)) })
        this.#reportUsage()
      },
    }
  }

  async takeSteering(): Promise<RunInput[]> {
    return this.services.scheduler.takeSteering(this.stored, this.execution)
  }

  async compact(): Promise<void> {
    await compactSession(this.stored, 'auto', undefined, this.signal)
  }

  async askPermission(request: PermissionAsk): Promise<PermissionOutcome> {
    return this.services.permissions.ask(askerOf(this.session, this.agent), request, this.signal)
  }

  async askForm(form: FormRequest) {
    return this.services.forms.ask(this.sessionID, this.session.location, form, this.signal)
  }

  async startChild(input: { title: string; agent: string; prompt: string; model?: ModelRef }): Promise<Child> {
    const { sessions } = this.kernel
    const { prompt, ...choice } = input
    const child = await sessions.create({ directory: this.directory, parentID: this.sessionID, ...choice })
    // Prompted first and waited for second. The result goes back as a pending promise inside the
    // object, so the caller has the child's id and its interrupt while the child still works.
    await sessions.prompt(child.id, { text: prompt })
    return { sessionID: child.id, done: this.#childResult(child.id), interrupt: () => sessions.interrupt(child.id) }
  }

  onBackground(listener: () => void): () => void {
    this.execution.backgroundListeners.add(listener)
    // Kept a second time because the execution's set can serve several turns: closing this run
    // takes out its own listeners only, also those never unsubscribed.
    this.#listeners.push(listener)
    return () => this.execution.backgroundListeners.delete(listener)
  }

  /** Reads which agent and model the session uses now. */
  async refreshChoice(): Promise<void> {
    const { catalog } = this.kernel
    const agent = await findSessionAgent(this.kernel, this.session)
    if (!agent) throw new Error(missingAgentText(this.session))
    this.#agent = agent
    // The session's own model wins over the agent's, and the catalog is asked only when neither
    // names one.
    this.#model = this.session.model ?? agent.model ?? (await catalog.defaultModel(this.directory))
  }

  close(): void {
    this.#open = false
    for (const listener of this.#listeners) this.execution.backgroundListeners.delete(listener)
  }

  async #changes(messageID: string) {
    const message = findAssistant(this.stored.state, messageID)
    return message ? changesOfStep(this.stored, message, this.services.snapshots) : {}
  }

  #reportUsage(): void {
    const { cost, tokens } = this.session
    this.emit('session.usage.updated', { cost, tokens })
  }

  /** Tells the conversation what has changed in its instructions; what it starts out with needs no message. */
  #announceInstructions(): void {
    const { entries, announced } = this.stored.state
    // Compares a hash of each entry with the one announced last. With a announced and since
    // changed and b new, both hashes land in the delta and both texts in the message; with nothing
    // announced yet, the event carries the hashes alone.
    const delta: Record<string, string> = {}
    const told: string[] = []
    for (const [key, value] of Object.entries(entries)) {
      const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2)
      const hash = createHash('sha256').update(text).digest('hex')
      if (announced?.[`api/${key}`] === hash) continue
      delta[`api/${key}`] = hash
      told.push(`${key}:\n${text}`)
    }
    for (const name of Object.keys(announced ?? {})) {
      if (name.slice('api/'.length) in entries) continue
      delta[name] = 'removed'
      told.push(`${name.slice('api/'.length)}: removed`)
    }
    if (told.length === 0) return
    this.emit('session.instructions.updated', { delta, ...(announced && { text: told.join('\n\n') }) })
  }

  async #childResult(childID: string): Promise<Awaited<Child['done']>> {
    const { sessions } = this.kernel
    const info = await sessions.wait(childID)
    const answers = (await sessions.messages(childID)).filter((message) => message.type === 'assistant')
    // The last text that is not empty counts, even from an earlier message: after “Done” and then
    // a message with tool calls only, the result is “Done”. The error comes from the last message
    // alone.
    const text = answers.flatMap((message) => message.content).findLast((entry) => entry.type === 'text' && entry.text !== '')
    const error = answers.at(-1)?.error
    return { outcome: info.outcome ?? 'succeeded', text: text?.type === 'text' ? text.text : '', ...(error && { error }) }
  }
}

/** Null when its agent is gone. Another one might be allowed more, so that none takes its place unasked. */
export async function findSessionAgent({ catalog }: Kernel, { agent, location }: SessionInfo): Promise<AgentInfo | null> {
  const wanted = agent ?? (await catalog.defaultAgent(location.directory))
  return (await catalog.agents(location.directory)).find(({ id }) => id === wanted) ?? null
}

export function missingAgentText({ agent }: SessionInfo): string {
  return agent ? `The agent “${agent}” is no longer there. Choose another one for this session.` : 'There is no agent to run.'
}

export function askerOf(session: SessionInfo, agent: AgentInfo): Asker {
  return { sessionID: session.id, projectID: session.projectID, location: session.location, rules: agent.permissions }
}

/** Waits for the player, but not much longer than the interrupt. */
async function stoppable(played: Promise<void>, signal: AbortSignal): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  let onAbort = () => {}
  const overdue = new Promise<never>((_resolve, reject) => {
    // The clock starts at the interrupt, not with the turn: aborted 10 seconds in, the wait ends
    // by a rejection at about 13 unless the player settles first.
    onAbort = () => void (timer = setTimeout(() => reject(signal.reason), graceMilliseconds))
    signal.addEventListener('abort', onAbort, { once: true })
  })
  try {
    // A player that fails after losing the race causes no unhandled rejection, as the race has
    // already attached to it.
    await Promise.race([played, overdue])
  } finally {
    // The signal lives on for later turns of the same execution, so neither timer nor listener may
    // stay behind.
    clearTimeout(timer)
    signal.removeEventListener('abort', onAbort)
  }
}
