import { create } from 'zustand'
import type { z } from 'zod'
import {
  changedContextSchema,
  changedNoteSchema,
  changedPlanSchema,
  completeTodo,
  createdNoteSchema,
  createdPlanSchema,
  type newNoteSchema,
  orderTodos,
  type PlanText,
  planTextSchema,
  type ProjectContext,
  projectContextSchema,
  type ProjectNote,
  type ProjectTodo,
  type TextWriter,
} from '../../contract/project-context'
import { oneAtATime } from '../../lib/in-turn'
import { callServer, type ServerCall, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { sendWithId } from './unconfirmed'

/** What a window knows of a project's notes, to-dos and plans. */
export type ProjectContextEntry = ProjectContext & {
  /** The project's context has been read once. */
  isLoaded: boolean
  /** Why it can't be read at the moment. */
  failure: unknown
}

const nothing: ProjectContext = { notes: [], todos: [], plans: [], sharedPlansDir: null }
export const emptyEntry: ProjectContextEntry = { ...nothing, isLoaded: false, failure: null }

export const useProjectContextStore = create<{ entries: Readonly<Record<string, ProjectContextEntry>> }>()(() => ({ entries: {} }))

/** What a text was written over, and by whom. `isRepeated`: it may have been saved already. */
export type FormerText = { version: string; isRepeated: boolean; writer: TextWriter }

type Change = (context: ProjectContext) => ProjectContext
type Call = Pick<ServerCall, 'method' | 'body' | 'keepalive' | 'isRepeatable'>
export type NewNote = Pick<z.input<typeof newNoteSchema>, 'body' | 'source' | 'origin'>

/**
 * One project's notes, to-dos and plans. Reads and changes go to the server one after the other, so that no answer is older than what
 * the user has done before. What has not arrived yet shows all the same, on top of what the server has said last. Changes reject when
 * the server refuses them, and are taken back by then.
 */
export class LiveProjectContext {
  readonly #inTurn = oneAtATime()
  readonly #runtime = captureRuntime()
  #known = nothing
  #isLoaded = false
  #failure: unknown = null
  #onTheirWay: Change[] = []
  #nextLoad: Promise<void> | null = null

  constructor(readonly projectId: string) {}

  /** Never rejects: the entry tells. Who asks while another reading still waits for its turn gets that one. */
  load(): Promise<void> {
    this.#nextLoad ??= this.#inTurn(async () => {
      this.#nextLoad = null
      try {
        this.#known = await this.#call('', projectContextSchema)
        this.#isLoaded = true
        this.#failure = null
      } catch (error) {
        this.#failure = error
      }
      this.#show()
    })
    return this.#nextLoad
  }

  // ---- notes

  async createNote(note: NewNote): Promise<void> {
    await sendWithId([this.projectId, 'note', note], (id) => {
      const created: ProjectNote = { ...note, id, body: note.body.trim(), version: '', pinned: false, createdAt: Date.now() }
      return this.#change(
        (context) => (context.notes.some((held) => held.id === id) ? context : { ...context, notes: [created, ...context.notes] }),
        async () => {
          const call = { method: 'POST', isRepeatable: true, body: { id, ...note } }
          return (await this.#call('/notes', createdNoteSchema, call)).context
        },
      )
    })
  }

  saveNote(id: string, body: string, former: FormerText, keepalive = false) {
    return this.#changeNote(id, { body }, { body, ...former }, keepalive)
  }

  setNotePinned(id: string, pinned: boolean) {
    return this.#changeNote(id, { pinned }, { pinned })
  }

  async #changeNote(id: string, shown: { body: string } | { pinned: boolean }, body: object, keepalive = false) {
    const withNote =
      (fields: object): Change =>
      (context) => {
        return { ...context, notes: context.notes.map((note) => (note.id === id ? { ...note, ...fields } : note)) }
      }
    let changed: z.output<typeof changedNoteSchema>['note'] | undefined
    const call = { method: 'PATCH', body, keepalive }
    const send = async () => {
      changed = (await this.#call(`/notes/${encodeURIComponent(id)}`, changedNoteSchema, call)).note
      return withNote(changed)(this.#known)
    }
    // A page that is left doesn't wait for its turn.
    await (keepalive ? send() : this.#change(withNote(shown), send))
    return changed!
  }

  async deleteNote(id: string, keepalive = false): Promise<void> {
    const remove: Change = (context) => ({ ...context, notes: context.notes.filter((note) => note.id !== id) })
    await this.#sendContext(remove, `/notes/${encodeURIComponent(id)}`, { method: 'DELETE', keepalive })
  }

  // ---- to-dos

  async createTodo(text: string): Promise<void> {
    await sendWithId([this.projectId, 'todo', text], (id) => {
      const todo: ProjectTodo = { id, text: text.trim(), completed: false, createdAt: Date.now() }
      return this.#sendContext(
        withTodos((todos) => orderTodos([...todos.filter((held) => held.id !== id), todo])),
        '/todos',
        { method: 'POST', body: { id, text: todo.text } },
      )
    })
  }

  async completeTodo(id: string, completed: boolean): Promise<void> {
    await this.#sendTodo(
      id,
      withTodos((todos) => completeTodo(todos, id, completed)),
      { method: 'PATCH', body: { completed } },
    )
  }

  async deleteTodo(id: string): Promise<void> {
    await this.#sendTodo(
      id,
      withTodos((todos) => todos.filter((todo) => todo.id !== id)),
      { method: 'DELETE' },
    )
  }

  /** A to-do that another device has deleted meanwhile needs nothing any more. */
  async #sendTodo(id: string, change: Change, call: Call): Promise<void> {
    await this.#sendContext(change, `/todos/${encodeURIComponent(id)}`, call).catch((error: unknown) => {
      if (!isGone(error)) throw error
    })
  }

  /** A new order, or fewer of them. Those that this window has not seen yet stay. */
  async arrangeTodos(arrange: (todos: readonly ProjectTodo[]) => readonly ProjectTodo[]): Promise<void> {
    const seen = this.entry.todos
    const todos = orderTodos(arrange(seen)).map(({ id }) => ({ id }))
    const change = withTodos((held) => {
      const others = held.filter(({ id }) => !seen.some((todo) => todo.id === id))
      return orderTodos([...todos.flatMap(({ id }) => held.find((todo) => todo.id === id) ?? []), ...others])
    })
    const body = { todos, knownIds: seen.map(({ id }) => id) }
    await this.#sendContext(change, '/todos', { method: 'PUT', body })
  }

  // ---- plans

  async createPlan(title: string, text: string): Promise<string> {
    return sendWithId([this.projectId, 'plan', title, text], async (id) => {
      await this.#change(
        (context) => context,
        async () => {
          const call = { method: 'POST', isRepeatable: true, body: { id, title, body: text } }
          return (await this.#call('/plans', createdPlanSchema, call)).context
        },
      )
      return id
    })
  }

  readPlan(id: string): Promise<PlanText> {
    return this.#inTurn(() => this.#call(`/plans/${encodeURIComponent(id)}`, planTextSchema))
  }

  async savePlan(id: string, raw: string, former: FormerText, keepalive = false): Promise<PlanText> {
    let saved: PlanText | undefined
    const call = { method: 'PUT', body: { raw, ...former }, keepalive }
    const send = async () => {
      saved = await this.#call(`/plans/${encodeURIComponent(id)}`, planTextSchema, call)
      return withPlan(saved.plan)(this.#known)
    }
    await (keepalive ? send() : this.#change((context) => context, send))
    return saved!
  }

  async setPlanPinned(id: string, pinned: boolean): Promise<void> {
    await this.#change(withPlan({ id, pinned }), async () => {
      const call = { method: 'PATCH', body: { pinned } }
      return withPlan((await this.#call(`/plans/${encodeURIComponent(id)}`, changedPlanSchema, call)).plan)(this.#known)
    })
  }

  /** Into the repository, or out of it. */
  async movePlan(id: string, way: 'share' | 'unshare'): Promise<void> {
    await this.#change(
      (context) => context,
      async () => {
        return (await this.#call(`/plans/${encodeURIComponent(id)}/${way}`, changedContextSchema, { method: 'POST' })).context
      },
    )
  }

  async linkPlanSession(id: string, sessionId: string): Promise<void> {
    await this.#change(
      (context) => context,
      async () => {
        const call = { method: 'PUT', body: { sessionId } }
        return (await this.#call(`/plans/${encodeURIComponent(id)}/session`, changedContextSchema, call)).context
      },
    )
  }

  async deletePlan(id: string, keepalive = false): Promise<void> {
    const remove: Change = (context) => ({ ...context, plans: context.plans.filter((plan) => plan.id !== id) })
    await this.#sendContext(remove, `/plans/${encodeURIComponent(id)}`, { method: 'DELETE', keepalive })
  }

  // ---- on the way

  get entry(): ProjectContextEntry {
    const context = this.#onTheirWay.reduce((shown, change) => change(shown), this.#known)
    return { ...context, isLoaded: this.#isLoaded, failure: this.#failure }
  }

  /** For what the server does once, however often it is told. */
  #sendContext(change: Change, path: string, call: Call): Promise<void> {
    // A page that is left has no time for a second try.
    const send = () => this.#call(path, projectContextSchema, { ...call, isRepeatable: !call.keepalive })
    return call.keepalive ? send().then(() => {}) : this.#change(change, send)
  }

  async #change(change: Change, send: () => Promise<ProjectContext>): Promise<void> {
    this.#onTheirWay = [...this.#onTheirWay, change]
    this.#show()
    try {
      await this.#inTurn(async () => {
        try {
          this.#known = await send()
        } finally {
          this.#onTheirWay = this.#onTheirWay.filter((other) => other !== change)
          this.#show()
        }
      })
    } catch (error) {
      // Other windows may have changed the notes or to-dos, or the server took the change and its answer was lost.
      void this.load()
      throw error
    }
  }

  async #call<Schema extends z.ZodType>(path: string, schema: Schema, call?: Call): Promise<z.output<Schema>> {
    this.#runtime.assertCurrent()
    return callServer(`/api/projects/${encodeURIComponent(this.projectId)}/context${path}`, schema, call)
  }

  #show(): void {
    if (contexts.get(this.projectId) !== this) return
    useProjectContextStore.setState(({ entries }) => ({ entries: { ...entries, [this.projectId]: this.entry } }))
  }
}

export function isGone(error: unknown): boolean {
  return error instanceof ServerCallError && error.status === 404
}

function withTodos(change: (todos: readonly ProjectTodo[]) => ProjectTodo[]): Change {
  return (context) => ({ ...context, todos: change(context.todos) })
}

function withPlan(fields: { id: string } & Partial<ProjectContext['plans'][number]>): Change {
  return (context) => ({ ...context, plans: context.plans.map((plan) => (plan.id === fields.id ? { ...plan, ...fields } : plan)) })
}

// ---- those of the window's server

const contexts = new Map<string, LiveProjectContext>()

export function projectContextOf(projectId: string): LiveProjectContext {
  const known = contexts.get(projectId) ?? new LiveProjectContext(projectId)
  contexts.set(projectId, known)
  return known
}

registerRuntimeReset('caches', () => {
  contexts.clear()
  useProjectContextStore.setState({ entries: {} })
})
