import { z } from 'zod'

// The calls below /api/projects/{projectId}/context: a project's notes, to-dos and plans. Windows and the agent change them at the
// same time, so a text is saved with the version that it was read in: when another one has come meanwhile, the answer is 409 with
// `changedTextSchema`, and the caller joins both.

/** In characters. */
export const longestNote = 20_000
export const longestTodo = 2_000
export const longestPlanTitle = 200
export const longestPlan = 1_000_000

const id = z.string().min(1).max(100)
/** With a text whose answer never came: it may have been saved already, and is not saved again over what others made of it. */
const isRepeated = z.boolean().optional()
/**
 * One editor of a text, and which of its calls this is. Whoever writes on before an answer has come writes over their own words, and the
 * later ones count, whichever call arrives first.
 */
export const textWriterSchema = z.object({ id: z.string().max(100), step: z.number() })
export type TextWriter = z.output<typeof textWriterSchema>
const writer = textWriterSchema.optional()
const noteBody = z.string().trim().min(1).max(longestNote)

const noteSchema = z.object({
  id,
  body: z.string(),
  /** Stands for the text. */
  version: z.string(),
  /** Missing: the user typed it. */
  source: z.enum(['selection', 'agent']).optional(),
  origin: z.object({ sessionId: z.string(), messageId: z.string().optional() }).optional(),
  /** Every new session of the project gets it. */
  pinned: z.boolean(),
  createdAt: z.number(),
  updatedAt: z.number().optional(),
})
export type ProjectNote = z.output<typeof noteSchema>

const todoSchema = z.object({ id, text: z.string().max(longestTodo), completed: z.boolean(), createdAt: z.number() })
export type ProjectTodo = z.output<typeof todoSchema>

const planSchema = z.object({
  id: z.string(),
  /** The plan's first heading, else its first line. */
  title: z.string(),
  /** "shared": a file of the repository. */
  source: z.enum(['shared', 'personal']),
  /** Of its check boxes; missing when it has none. */
  progress: z.object({ done: z.number(), total: z.number() }).optional(),
  /** The one that was started last to work on it. */
  session: z.object({ sessionId: z.string() }).optional(),
  pinned: z.boolean(),
  createdAt: z.number(),
})
export type ProjectPlan = z.output<typeof planSchema>

/**
 * An agent has deleted it. GET /api/knowledge-removals lists those that no user has seen, and POST .../seen with their `ids` says that one
 * has. POST .../{id}/undo brings it back, for some days.
 */
export const knowledgeRemoval = z.object({ id: z.string(), kind: z.enum(['note', 'todo', 'plan', 'memory']), title: z.string() })
export type KnowledgeRemoval = z.output<typeof knowledgeRemoval>

/** GET, and the answer to most changes. */
export const projectContextSchema = z.object({
  notes: z.array(noteSchema),
  todos: z.array(todoSchema),
  plans: z.array(planSchema),
  /** Where the repository keeps its plans; null: nobody has said where. */
  sharedPlansDir: z.string().nullable(),
})
export type ProjectContext = z.output<typeof projectContextSchema>

/** 409 with the code "TEXT_CHANGED": this is the text now. A note or plan that is gone answers 404 instead. */
export const changedTextSchema = z.object({
  text: z.string(),
  version: z.string(),
  /** The caller's own text was saved before, and others have gone on from there. */
  isTaken: z.boolean(),
})

// ---- notes

/** POST /notes. Who gets no answer sends the same `id` again, and has one note all the same. */
export const newNoteSchema = z.object({
  id: id.optional(),
  body: noteBody,
  source: noteSchema.shape.source,
  origin: noteSchema.shape.origin,
})
export const createdNoteSchema = z.object({ note: noteSchema, context: projectContextSchema })

/** PATCH /notes/{id} */
export const noteChangeSchema = z.union([
  z.object({ body: noteBody, version: z.string(), isRepeated, writer }),
  z.object({ pinned: z.boolean() }),
])
export const changedNoteSchema = z.object({ note: noteSchema })

// ---- to-dos

/** POST /todos. An `id` that is there already changes nothing. */
export const newTodoSchema = z.object({ id, text: z.string().trim().min(1).max(longestTodo) })
/** PATCH /todos/{id} */
export const todoChangeSchema = z.object({ completed: z.boolean() })
/** PUT /todos takes order and removals. To-dos whose id isn't in `knownIds` stay: the caller has not seen them yet. */
export const todoListSchema = z.object({ todos: z.array(z.object({ id })), knownIds: z.array(id) })

/** Open ones first. Who completes a to-do, or opens it again, puts it at the end of its part. */
export function orderTodos<Todo extends Pick<ProjectTodo, 'completed'>>(todos: readonly Todo[]): Todo[] {
  return [...todos.filter(({ completed }) => !completed), ...todos.filter(({ completed }) => completed)]
}

export function completeTodo<Todo extends Pick<ProjectTodo, 'id' | 'completed'>>(
  todos: readonly Todo[],
  todoId: string,
  completed: boolean,
): Todo[] {
  const todo = todos.find((one) => one.id === todoId)
  if (!todo || todo.completed === completed) return [...todos]
  return orderTodos([...todos.filter((one) => one !== todo), { ...todo, completed }])
}

// ---- plans

/** POST /plans. `id` as for notes. */
export const newPlanSchema = z.object({
  id: id.optional(),
  title: z.string().trim().min(1).max(longestPlanTitle),
  body: z.string().max(longestPlan),
})
export const createdPlanSchema = z.object({ plan: planSchema, context: projectContextSchema })

/** GET /plans/{id} and the answer to PUT. `raw` is the whole markdown; `path` the file of a shared plan. */
export const planTextSchema = z.object({ plan: planSchema, raw: z.string(), version: z.string(), path: z.string().optional() })
export type PlanText = z.output<typeof planTextSchema>
/** PUT /plans/{id} */
export const planTextChangeSchema = z.object({ raw: z.string().max(longestPlan), version: z.string(), isRepeated, writer })

/** PATCH /plans/{id} */
export const planChangeSchema = z.object({ pinned: z.boolean() })
export const changedPlanSchema = z.object({ plan: planSchema })
/** PUT /plans/{id}/session */
export const planSessionSchema = z.object({ sessionId: z.string().min(1) })
/** The answer to that, and to POST /plans/{id}/share and /unshare. */
export const changedContextSchema = z.object({ context: projectContextSchema })
