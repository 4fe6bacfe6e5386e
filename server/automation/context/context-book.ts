/*
 * Reads and changes what is kept for each project: a JSON file with notes, to-dos and the list of
 * plans, and one text file for each plan. Changes go through `#change`, which queues them by
 * project, gets the shelf, runs the change and then announces it; plain reads do not queue.
 * Helpers that work within a change take its shelf instead of a project id. Deletions for agents
 * also hand what was deleted, with its place, to the removals, whose callbacks put it back.
 */
import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import {
  completeTodo,
  type newNoteSchema,
  type newPlanSchema,
  type noteChangeSchema,
  orderTodos,
  type PlanText,
  type planTextChangeSchema,
  type ProjectContext,
  type ProjectNote,
  type ProjectPlan,
  type todoListSchema,
} from '../../../src/contract/project-context'
import { oneAtATimeByKey } from '../../../src/lib/in-turn'
import { writePath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import { requireProject } from '../../projects/project-of-folder'
import { FolderWatch } from '../../storage/folder-watch'
import type { Services } from '../../services'
import type { KnowledgePins } from '../knowledge'
import { putBack, Removals } from '../removals'
import { refuseStaleText, versionOf } from '../text-version'
import { type ContextShelf, openShelf, type StoredContext, type StoredNote, type StoredPlan } from './context-shelf'
import {
  changePlanText,
  describePlanFile,
  describeText,
  findSharedFolder,
  listSharedFiles,
  type PlanDescription,
  putPlanTextBack,
  readPlanFile,
  removePlanText,
  writeOwnText,
  writeSharedText,
} from './plan-texts'

type Needs = Pick<Services, 'environment' | 'settings' | 'workspace' | 'notices'>

/**
 * Milliseconds without another change in the folder before it is announced.
 */
const calmTime = 300

/** The notes, to-dos and plans of all projects. Windows and agents change them, one after the other in each project. */
export class ContextBook {
  /**
   * Holds promises, not opened shelves, so that calls at the same time share one opening and one
   * `JsonFile`.
   */
  readonly #shelves = new Map<string, ReturnType<typeof openShelf>>()
  readonly #inTurn = oneAtATimeByKey()
  /** Folders of shared plans that somebody looks at. */
  readonly #sharedFolders = new FolderWatch()

  readonly #keepNote
  readonly #keepTodo
  readonly #keepPlan

  constructor(
    private readonly services: Needs,
    removals = new Removals(services),
  ) {
    // `place` is the index in the list before the deletion. For a plan it is -1 when only its file
    // was found and the list had no entry.
    type Removed = { projectId: string; place: number }
    this.#keepNote = removals.enter('note', ({ projectId, note, place }: Removed & { note: StoredNote }) => {
      return this.#change(projectId, ({ file }) => file.change((context) => ({ ...context, notes: putBack(context.notes, note, place) })))
    })
    this.#keepTodo = removals.enter('todo', ({ projectId, todo, place }: Removed & { todo: StoredContext['todos'][number] }) => {
      return this.changeTodos(projectId, (held) => orderTodos(putBack(held, todo, place)))
    })
    // The text comes back before the entry. If the text is refused, as without a shared folder,
    // the list stays as it is.
    this.#keepPlan = removals.enter('plan', ({ projectId, stored, raw, place }: Removed & { stored: StoredPlan; raw: string }) => {
      return this.#change(projectId, async (shelf) => {
        await putPlanTextBack(shelf, stored, raw)
        // Files that nobody has shared from here are only found.
        if (place >= 0) await shelf.file.change((context) => ({ ...context, plans: putBack(context.plans, stored, place) }))
      })
    })
  }

  async #shelfOf(projectId: string): Promise<ContextShelf> {
    const project = await requireProject(this.services, projectId)
    // No `await` may come between this look-up and the `set` below, or two callers could each open
    // the same file.
    const opening = this.#shelves.get(projectId) ?? openShelf(this.services.environment.dataDirectory, project)
    this.#shelves.set(projectId, opening)
    // What fails once, as on a busy machine, is tried again.
    opening.catch(() => this.#shelves.delete(projectId))
    // The shared folder is looked up on each call, because the project's configuration or a link
    // may change while the opened shelf is kept.
    return { ...(await opening), sharedFolder: await findSharedFolder(project) }
  }

  /** One change of a project after the other. Every window hears of it. */
  #change<Result>(projectId: string, change: (shelf: ContextShelf) => Promise<Result>): Promise<Result> {
    // The shelf is fetched within the turn, after the change before it has ended. A change that
    // throws is not announced, and its error reaches the caller.
    return this.#inTurn(projectId, async () => {
      const result = await change(await this.#shelfOf(projectId))
      this.#announce(projectId)
      return result
    })
  }

  #announce(projectId: string): void {
    this.services.notices.publish('morvalen:project-context-changed', { projectId })
  }

  /**
   * Does not wait for its turn, so it may see a project between two steps of a change.
   */
  async read(projectId: string): Promise<ProjectContext> {
    return this.#describe(await this.#shelfOf(projectId))
  }

  /** For every prompt, so no other plan is read. */
  async readPinned(projectId: string, pins: KnowledgePins): Promise<{ notes: ProjectNote[]; plans: PlanText[] }> {
    const shelf = await this.#shelfOf(projectId)
    // A pinned plan whose text cannot be read becomes null and is dropped below, so one missing
    // file does not fail the whole prompt.
    const plans = (await listPlans(shelf)).filter(isPinnedBy(pins.plans)).map(({ id }) => this.#readPlan(shelf, id).catch(() => null))
    return {
      notes: shelf.file.value.notes.filter(isPinnedBy(pins.notes)).map(withVersion),
      plans: (await Promise.all(plans)).filter((plan) => plan !== null),
    }
  }

  async #describe(shelf: ContextShelf): Promise<ProjectContext> {
    const {
      sharedFolder,
      file: {
        value: { notes, todos },
      },
    } = shelf
    // Nothing else starts the watch, so changes from outside are announced only once the project
    // has been described.
    if (sharedFolder) this.#watch(sharedFolder, shelf.project.id)
    // A plan without a readable file is missing from the answer but keeps its entry, so it shows
    // up again when the file returns.
    const plans = await Promise.all((await listPlans(shelf)).map((plan) => describeStored(shelf, plan)))
    return {
      notes: notes.map(withVersion),
      todos,
      plans: plans.filter((plan) => plan !== null),
      sharedPlansDir: sharedFolder && writePath(sharedFolder),
    }
  }

  /** Whoever pulls, or an agent at work, changes the files of shared plans. */
  #watch(folder: string, projectId: string): void {
    // Each event restarts the timer: events at 0, 100 and 250 ms lead to one announcement at about
    // 550 ms. `unref` keeps a waiting timer from holding the process open.
    let timer: NodeJS.Timeout | undefined
    this.#sharedFolders.start(folder, () => {
      clearTimeout(timer)
      timer = setTimeout(() => this.#announce(projectId), calmTime).unref()
    })
  }

  // ---- notes

  createNote(projectId: string, { id = randomUUID(), ...note }: z.output<typeof newNoteSchema>) {
    return this.#change(projectId, async (shelf) => {
      const created: StoredNote = { ...note, id, pinned: false, createdAt: Date.now() }
      // The caller may bring the id. If a note has it already, nothing is added and the held note
      // is answered, so a repeated request makes no second one. New notes go to the front.
      await shelf.file.change((context) => (findNote(context, id) ? context : { ...context, notes: [created, ...context.notes] }))
      return { note: withVersion(findNote(shelf.file.value, id)!), context: await this.#describe(shelf) }
    })
  }

  changeNote(projectId: string, id: string, change: z.output<typeof noteChangeSchema>): Promise<ProjectNote> {
    return this.#change(projectId, async ({ file }) => {
      // The note is looked up and compared within `file.change`, against the context that is being
      // changed, not against an earlier copy.
      await file.change((context) => {
        const note = findNote(context, id)
        if (!note) throw new HttpFailure(404, 'This note is gone.', { code: 'gone' })
        // Pinning leaves the text alone, so it needs no version and does not touch `updatedAt`.
        if ('pinned' in change) return withNote(context, { ...note, pinned: change.pinned })
        refuseStaleText(`${projectId} ${id}`, note.body, { ...change, text: change.body })
        // The same text again gives back the same context, and `updatedAt` stays.
        return note.body === change.body ? context : withNote(context, { ...note, body: change.body, updatedAt: Date.now() })
      })
      return withVersion(findNote(file.value, id)!)
    })
  }

  deleteNote(projectId: string, id: string): Promise<ProjectContext> {
    return this.#change(projectId, async (shelf) => {
      // An unknown id is no error here; the filter just removes nothing.
      await shelf.file.change((context) => ({ ...context, notes: context.notes.filter((note) => note.id !== id) }))
      return this.#describe(shelf)
    })
  }

  async deleteNoteForAgent(projectId: string, id: string): Promise<void> {
    const { notes } = (await this.#shelfOf(projectId)).file.value
    // Note and place are taken before the deletion, as afterwards neither can be found. Unlike
    // `deleteNote`, this refuses an unknown id.
    const [place, note] = [notes.findIndex((one) => one.id === id), notes.find((one) => one.id === id)]
    if (!note) throw new HttpFailure(404, 'This note is gone.', { code: 'gone' })
    await this.deleteNote(projectId, id)
    // Recorded only after the deletion has succeeded, so a failed one leaves nothing to bring
    // back.
    await this.#keepNote(note.body, { projectId, note, place })
  }

  // ---- to-dos

  changeTodos(projectId: string, update: (todos: StoredContext['todos']) => StoredContext['todos']): Promise<ProjectContext> {
    return this.#change(projectId, async (shelf) => {
      await shelf.file.change((context) => ({ ...context, todos: update(context.todos) }))
      return this.#describe(shelf)
    })
  }

  createTodo(projectId: string, { id, text }: { id: string; text: string }): Promise<ProjectContext> {
    const todo = { id, text, completed: false, createdAt: Date.now() }
    // An id that is already in the list leaves the to-dos unchanged, so a repeated request adds
    // nothing.
    return this.changeTodos(projectId, (todos) => (todos.some((held) => held.id === id) ? todos : orderTodos([...todos, todo])))
  }

  completeTodo(projectId: string, id: string, completed: boolean): Promise<ProjectContext> {
    // `requireTodo` throws before anything is completed if the to-do is gone.
    return this.changeTodos(projectId, (todos) => completeTodo(requireTodo(todos, id), id, completed))
  }

  deleteTodo(projectId: string, id: string): Promise<ProjectContext> {
    return this.changeTodos(projectId, (todos) => requireTodo(todos, id).filter((todo) => todo.id !== id))
  }

  async deleteTodoForAgent(projectId: string, id: string): Promise<ProjectContext> {
    const { todos } = (await this.#shelfOf(projectId)).file.value
    const place = todos.findIndex((one) => one.id === id)
    const context = await this.deleteTodo(projectId, id)
    const todo = todos[place]
    if (todo) await this.#keepTodo(todo.text, { projectId, todo, place })
    return context
  }

  /** Order and removals of a window, which may not have seen all of them. */
  arrangeTodos(projectId: string, { todos: wanted, knownIds }: z.output<typeof todoListSchema>): Promise<ProjectContext> {
    return this.changeTodos(projectId, (todos) => {
      // The window decides only order and presence: text and completion come from the held to-dos.
      // Ids that are gone by now vanish through the empty array.
      const kept = wanted.flatMap(({ id }) => todos.find((todo) => todo.id === id) ?? [])
      // To-dos that the window did not know of are kept. With a, b and c held, `knownIds` a and b,
      // and only b wanted, a is removed and b and c stay. The `Set` drops doubles, as when a
      // wanted id is missing from `knownIds`.
      return orderTodos([...new Set([...kept, ...todos.filter(({ id }) => !knownIds.includes(id))])])
    })
  }

  // ---- plans

  createPlan(projectId: string, { id = randomUUID(), title, body }: z.output<typeof newPlanSchema>) {
    return this.#change(projectId, async (shelf) => {
      if (!shelf.file.value.plans.some((plan) => plan.id === id)) {
        // The title becomes the first heading, because a plan's title is later read from its text.
        // Title "A" and body "B" give "# A", an empty line and "B". The text is written before the
        // entry, so a failed write leaves no entry without a file.
        await writeOwnText(shelf, id, body.trim() ? `# ${title}\n\n${body.trim()}\n` : `# ${title}\n`)
        await keepPlan(shelf, { id, createdAt: Date.now(), pinned: false })
      }
      return { plan: await this.#requirePlan(shelf, id), context: await this.#describe(shelf) }
    })
  }

  async readPlan(projectId: string, id: string): Promise<PlanText> {
    return this.#readPlan(await this.#shelfOf(projectId), id)
  }

  async #readPlan(shelf: ContextShelf, id: string): Promise<PlanText> {
    // A plan can be gone in two ways: no entry or file has this id, or the entry is there but its
    // file is not. Both answer 404.
    const stored = await findPlan(shelf, id)
    const file = await readPlanFile(shelf, stored)
    if (!file) throw new HttpFailure(404, 'This plan is gone.', { code: 'gone' })
    const { text: raw, path } = file
    // Title and progress come from the text itself, and only shared plans tell their path.
    return { plan: describe(stored, describeText(file)), raw, version: versionOf(raw), ...(stored.sharedAs && { path: writePath(path) }) }
  }

  async #requirePlan(shelf: ContextShelf, id: string): Promise<ProjectPlan> {
    return (await this.#readPlan(shelf, id)).plan
  }

  savePlan(projectId: string, id: string, { raw, ...change }: z.output<typeof planTextChangeSchema>): Promise<PlanText> {
    return this.#change(projectId, async (shelf) => {
      // The version is checked against the text in the file at the moment of writing, because
      // shared files may also change without passing through this queue.
      await changePlanText(shelf, await findPlan(shelf, id), (held) => {
        refuseStaleText(`${projectId} ${id}`, held, { ...change, text: raw })
        return raw
      })
      return this.#readPlan(shelf, id)
    })
  }

  changePlan(projectId: string, id: string, change: Pick<StoredPlan, 'pinned'> | Pick<StoredPlan, 'sessionId'>) {
    return this.#change(projectId, async (shelf) => {
      const plan = await findPlan(shelf, id)
      // Throws if the text is missing, before the entry is touched.
      await this.#requirePlan(shelf, id)
      // For a file that was only found, this makes the first entry. It keeps its `file:` id, and
      // its `sharedAs` stops `listPlans` from listing the file twice.
      await keepPlan(shelf, { ...plan, ...change })
      return { plan: await this.#requirePlan(shelf, id), context: await this.#describe(shelf) }
    })
  }

  /** Into the repository, or out of it. The new text stands before the old one goes. */
  movePlan(projectId: string, id: string, isShared: boolean): Promise<ProjectContext> {
    return this.#change(projectId, async (shelf) => {
      const plan = await findPlan(shelf, id)
      const {
        raw,
        plan: { title },
      } = await this.#readPlan(shelf, id)
      // A plan that already lies where it is wanted is only described again.
      if (Boolean(plan.sharedAs) !== isShared) {
        const { sharedFolder } = shelf
        if (isShared && !sharedFolder)
          throw new HttpFailure(409, 'The project has no folder for shared plans. Name one in its settings.', {
            code: 'no-plan-folder',
          })
        if (!isShared) await writeOwnText(shelf, id, raw)
        await keepPlan(shelf, { ...plan, sharedAs: isShared ? await writeSharedText(sharedFolder!, title, raw) : undefined })
        // `plan` is still the old entry, so this removes the old file and not the new one. If it
        // fails, there are two copies rather than none.
        await removePlanText(shelf, plan)
      }
      return this.#describe(shelf)
    })
  }

  deletePlan(projectId: string, id: string): Promise<ProjectContext> {
    return this.#change(projectId, async (shelf) => {
      // A plan that is gone is no error, and the filter below still runs.
      const plan = await findPlan(shelf, id).catch(() => null)
      // The text goes first: if that fails, the entry remains. For a file that was only found,
      // this is the whole deletion.
      if (plan) await removePlanText(shelf, plan)
      await shelf.file.change((context) => ({ ...context, plans: context.plans.filter((held) => held.id !== id) }))
      return this.#describe(shelf)
    })
  }

  async deletePlanForAgent(projectId: string, id: string): Promise<void> {
    const shelf = await this.#shelfOf(projectId)
    // The whole text is read before the deletion, since the removal must carry it to write the
    // file again.
    const [stored, { raw, plan }] = [await findPlan(shelf, id), await this.#readPlan(shelf, id)]
    const place = shelf.file.value.plans.findIndex((one) => one.id === id)
    await this.deletePlan(projectId, id)
    await this.#keepPlan(plan.title, { projectId, stored, raw, place })
  }
}

/** To the session, or for all of the project. */
export const isPinnedBy =
  (ids: readonly string[]) =>
  ({ id, pinned }: { id: string; pinned: boolean }) =>
    pinned || ids.includes(id)

// ---- notes and to-dos

const withVersion = (note: StoredNote): ProjectNote => ({ ...note, version: versionOf(note.body) })

const findNote = (context: StoredContext, id: string) => context.notes.find((note) => note.id === id)

/**
 * Keeps the order of the notes; an id that is not there changes nothing.
 */
function withNote(context: StoredContext, changed: StoredNote): StoredContext {
  return { ...context, notes: context.notes.map((note) => (note.id === changed.id ? changed : note)) }
}

/**
 * Gives the list back so that callers can check and go on in one expression.
 */
function requireTodo(todos: StoredContext['todos'], id: string): StoredContext['todos'] {
  if (!todos.some((todo) => todo.id === id)) throw new HttpFailure(404, 'This to-do is gone.', { code: 'gone' })
  return todos
}

// ---- plans

/** Files that nobody has shared from here are plans, too. */
const idOfFile = (name: string) => `file:${name}`

async function listPlans(shelf: ContextShelf): Promise<StoredPlan[]> {
  const { plans } = shelf.file.value
  // With an entry for `a.md` and the files `a.md` and `b.md`, only `b.md` is added, as
  // `file:b.md`. Plans with their own text put `undefined` in the set, which matches no file name.
  const known = new Set(plans.map(({ sharedAs }) => sharedAs))
  const others = (await listSharedFiles(shelf)).filter((name) => !known.has(name))
  return [...plans, ...others.map((name) => ({ id: idOfFile(name), createdAt: 0, pinned: false, sharedAs: name }))]
}

/**
 * Searches the found files as well, so a `file:` id works wherever the id of an entry does.
 */
async function findPlan(shelf: ContextShelf, id: string): Promise<StoredPlan> {
  const plan = (await listPlans(shelf)).find((one) => one.id === id)
  if (!plan) throw new HttpFailure(404, 'This plan is gone.', { code: 'gone' })
  return plan
}

async function keepPlan({ file }: ContextShelf, plan: StoredPlan): Promise<void> {
  await file.change((context) => {
    // A known plan is replaced where it stands, a new one goes to the front.
    const isKnown = context.plans.some(({ id }) => id === plan.id)
    return { ...context, plans: isKnown ? context.plans.map((held) => (held.id === plan.id ? plan : held)) : [plan, ...context.plans] }
  })
}

/** Null: its file is not there, as while another branch is checked out. */
async function describeStored(shelf: ContextShelf, plan: StoredPlan): Promise<ProjectPlan | null> {
  // An error in reading one plan hides that plan instead of failing the whole list.
  const file = await describePlanFile(shelf, plan).catch(() => null)
  return file && describe(plan, file)
}

function describe({ id, sharedAs, sessionId, pinned, createdAt }: StoredPlan, file: PlanDescription): ProjectPlan {
  const session = sessionId ? { session: { sessionId } } : {}
  // Found files have a `createdAt` of 0, so the time of the file is used for them.
  return { ...file, id, source: sharedAs ? 'shared' : 'personal', ...session, pinned, createdAt: createdAt || file.createdAt }
}
