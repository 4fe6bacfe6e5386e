import { randomUUID } from 'node:crypto'
import { delimiter, dirname } from 'node:path'
import type { FormAnswer, SessionStructuredError } from '@opencode/client'
import { paceOf, type ModelPace } from '../catalog/demonstration-models'
import { RunFailure, type FormRequest, type Metadata, type Run, type RunInput, type Step } from '../kernel'
import type { SubagentInput } from '../tools/subagent'
import { ToolFailure, type Tool, type ToolCall, type ToolFile, type ToolResult } from '../tools/tool'
import { tools, type ToolInput, type ToolName } from '../tools/tools'
import { delegate } from './delegated-work'
import { pause, type } from './typing'
import { contextLimit, contextSize, costOf, tokensIn } from './usage'

/** How a tool call went. */
export type Outcome = { ok: boolean; text: string; metadata: Metadata }

/** Something that the rest builds on has failed. The answer ends with it. */
export class Hindrance extends Error {}

/** For a call without which the words after it would be untrue. */
export function required(outcome: Outcome): Outcome {
  if (!outcome.ok) throw new Hindrance(outcome.text)
  return outcome
}

type Call = { [Name in ToolName]: { tool: Name; input: ToolInput<Name> } }[ToolName]

/** One assistant message. After tool calls the next word begins a new one, as with a real model. */
type OpenStep = {
  step: Step
  texts: number
  thoughts: number
  called: boolean
  /** Tokens: what lay before it, and what was new, written and thought. */
  context: number
  read: number
  written: number
  thought: number
}

/** Tool input arrives faster than prose: nobody reads along. */
const inputPace = 4
/** The share of a model's context at which the conversation is summarised. */
const fullContext = 0.9

/**
 * What a script can do in a conversation: think, say something, call tools, ask. It takes care of steps, usage and the
 * messages that the user sends meanwhile; `answer` is how those are answered.
 */
export class Turn {
  #step: OpenStep | null = null
  /** Tokens that no step has read yet. */
  #unread: number
  #isAnswering = false

  constructor(
    readonly run: Run,
    private readonly answer: (turn: Turn, input: RunInput) => Promise<void>,
  ) {
    this.#unread = tokensIn(run.input.text)
  }

  get pace(): ModelPace {
    return paceOf(this.run.model)
  }

  /** Reasoning, for models that have any. */
  async think(text: string): Promise<void> {
    if (!this.pace.thinks) return
    const open = await this.#begin()
    const entry = { assistantMessageID: open.step.messageID, ordinal: open.thoughts++ }
    this.run.emit('session.reasoning.started', entry)
    await type(text, this.pace.piecesPerSecond, this.run.signal, (delta) => this.run.emit('session.reasoning.delta', { ...entry, delta }))
    this.run.emit('session.reasoning.ended', { ...entry, text })
    open.thought += tokensIn(text)
  }

  /** `piecesPerSecond` replaces the model's own pace, except for the one that does not wait at all. */
  async say(text: string, options: { piecesPerSecond?: number } = {}): Promise<void> {
    const open = await this.#begin()
    const entry = { assistantMessageID: open.step.messageID, ordinal: open.texts++ }
    const pace = this.pace.piecesPerSecond && (options.piecesPerSecond ?? this.pace.piecesPerSecond)
    this.run.emit('session.text.started', entry)
    await type(text, pace, this.run.signal, (delta) => this.run.emit('session.text.delta', { ...entry, delta }))
    this.run.emit('session.text.ended', { ...entry, text })
    open.written += tokensIn(text)
  }

  async call<Name extends ToolName>(tool: Name, input: ToolInput<Name>): Promise<Outcome> {
    const [outcome] = await this.together({ tool, input } as Call)
    return outcome!
  }

  /** Several calls in one step, carried out side by side. */
  async together(...calls: Call[]): Promise<Outcome[]> {
    if (calls.length === 0) return []
    const open = await this.#begin()
    open.called = true
    const written: { call: Call; id: string }[] = []
    for (const call of calls) written.push({ call, id: await this.#writeInput(open, call) })
    const outcomes = await Promise.all(written.map(({ call, id }) => this.#carryOut(open, id, call)))
    this.#unread += outcomes.reduce((sum, outcome) => sum + tokensIn(outcome.text), 0)
    return outcomes
  }

  /** Hands tasks to subagents, each of which plays its `work` in a session of its own. */
  delegateAll(...tasks: (SubagentInput & { work: (turn: Turn) => Promise<void> })[]): Promise<Outcome[]> {
    return this.together(
      ...tasks.map(({ work, ...input }) => {
        delegate(this.run, input.description, work)
        return { tool: 'subagent' as const, input }
      }),
    )
  }

  async ask(form: FormRequest): Promise<FormAnswer | null> {
    // No model works while the user thinks.
    await this.#end('tool-calls')
    return this.run.askForm(form)
  }

  /** A wait of the script's own, shorter with a quick model. */
  async wait(milliseconds: number): Promise<void> {
    await pause(milliseconds * this.pace.waits, this.run.signal)
  }

  /** The provider refuses for a while: announces the next attempt and waits for it. */
  async retry(attempt: number, error: SessionStructuredError, milliseconds: number): Promise<void> {
    const open = await this.#begin()
    const next = Date.now() + milliseconds * this.pace.waits
    this.run.emit('session.retry.scheduled', { assistantMessageID: open.step.messageID, attempt, at: next, error })
    this.run.emit('session.status', { status: { type: 'retry', attempt, message: error.message, next } })
    await this.wait(milliseconds)
    this.run.emit('session.status', { status: { type: 'busy' } })
  }

  /** Ends the run with an error. */
  async fail(error: SessionStructuredError): Promise<never> {
    const open = await this.#begin()
    this.#step = null
    await open.step.fail(error, this.#usage(open))
    throw new RunFailure(error)
  }

  async compact(): Promise<void> {
    await this.#end('stop')
    await this.run.compact()
  }

  /** Ends the answer, once nothing that the user sent meanwhile is left without one. */
  async finish(): Promise<void> {
    do await this.#end('stop')
    while (await this.#answerMessages())
  }

  /** The step that the next word belongs to. */
  async #begin(): Promise<OpenStep> {
    if (this.#step?.called) {
      await this.#end('tool-calls')
      await this.#answerMessages()
      if (this.#step?.called) await this.#end('tool-calls')
    }
    if (this.#step) return this.#step
    const context = () => contextSize(this.run.messages())
    if (context() + this.#unread > contextLimit(this.run.model) * fullContext) await this.compact()
    const counts = { texts: 0, thoughts: 0, context: context(), read: this.#unread, written: 0, thought: 0 }
    const open: OpenStep = { step: await this.run.startStep(), called: false, ...counts }
    this.#unread = 0
    this.#step = open
    await this.wait(this.pace.delay)
    return open
  }

  async #end(finish: 'stop' | 'tool-calls'): Promise<void> {
    const open = this.#step
    if (!open) return
    this.#step = null
    await open.step.end({ finish, ...this.#usage(open) })
  }

  /** Answers whether there was any message. */
  async #answerMessages(): Promise<boolean> {
    if (this.#isAnswering) return false
    const messages = await this.run.takeSteering()
    this.#isAnswering = true
    for (const message of messages) {
      this.#unread += tokensIn(message.text)
      await this.answer(this, message)
    }
    this.#isAnswering = false
    return messages.length > 0
  }

  #usage(open: OpenStep) {
    const tokens = { input: open.read, output: open.written, reasoning: open.thought, cache: { read: open.context, write: 0 } }
    return { tokens, cost: costOf(this.run.model, tokens) }
  }

  async #writeInput(open: OpenStep, { tool, input }: Call): Promise<string> {
    const id = `call_${randomUUID().replaceAll('-', '')}`
    const entry = { assistantMessageID: open.step.messageID, id }
    const text = JSON.stringify(input)
    this.run.emit('session.tool.input.started', { ...entry, name: tool })
    await type(text, this.pace.piecesPerSecond * inputPace, this.run.signal, (delta) =>
      this.run.emit('session.tool.input.delta', { ...entry, delta }),
    )
    this.run.emit('session.tool.input.ended', { ...entry, text })
    open.written += tokensIn(text)
    return id
  }

  async #carryOut(open: OpenStep, id: string, { tool, input }: Call): Promise<Outcome> {
    const { run } = this
    const entry = { assistantMessageID: open.step.messageID, id }
    let isOver = false
    const call: ToolCall = {
      run,
      directory: run.directory,
      signal: run.signal,
      messageID: open.step.messageID,
      callID: id,
      // The demonstration's own programs need Node.js, also where only this agent has one.
      environment: {
        MORVALEN_DEMO_WAITS: String(this.pace.waits),
        PATH: [process.env.PATH, dirname(process.execPath)].filter(Boolean).join(delimiter),
      },
      report: (metadata) => {
        if (!isOver) run.emit('session.tool.progress', { ...entry, metadata })
      },
      allow: async (ask) => {
        const outcome = await run.askPermission({ ...ask, source: { messageID: open.step.messageID, callID: id } })
        if (!outcome.allowed) throw new ToolFailure(refusal(outcome), 'permission.refused')
      },
    }
    run.emit('session.tool.called', { ...entry, input: input as Metadata, executed: false })
    try {
      const result = await (tools[tool] as Tool<unknown>)(input, call)
      run.signal.throwIfAborted()
      isOver = true
      run.emit('session.tool.success', { ...entry, content: contentOf(result), metadata: result.metadata ?? {}, executed: false })
      return { ok: true, text: result.text, metadata: result.metadata ?? {} }
    } catch (error) {
      // The kernel closes what an interrupt leaves open.
      run.signal.throwIfAborted()
      isOver = true
      const failure = error instanceof ToolFailure ? error : new ToolFailure(error instanceof Error ? error.message : String(error))
      const { text, metadata = {} } = failure.result
      run.emit('session.tool.failed', {
        ...entry,
        error: { type: failure.type, message: failure.message },
        ...(text ? { content: contentOf({ ...failure.result, text }) } : {}),
        metadata,
        executed: false,
      })
      return { ok: false, text: failure.message, metadata }
    }
  }
}

function contentOf({ text, files = [] }: ToolResult): [{ type: 'text'; text: string }, ...ToolFile[]] {
  return [{ type: 'text', text }, ...files]
}

function refusal({ reply, message }: { reply: 'rule' | 'reject'; message?: string }): string {
  if (reply === 'rule') return 'The rules of this agent do not allow it.'
  return message ? `The user refused: ${message}` : 'The user refused.'
}
