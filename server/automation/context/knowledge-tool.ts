/*
 * Offers agents one tool for the notes, to-dos and plans of a project. `run` finds the project by
 * the folder of the call, or by the workspace's current one if there is no call, and sends the
 * request on: `open` to `openPlan`, the rest to the handler in `works` for its kind. An update
 * first passes `refuseOrders`. Texts of notes and plans are changed only with the version that an
 * earlier answer gave.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { longestNote, longestPlan, longestPlanTitle, longestTodo } from '../../../src/contract/project-context'
import type { MorvalenMetadata } from '../../../src/contract/sessions'
import { summarizeMarkdown } from '../../../src/lib/markdown-summary'
import { defineTool, type SessionCall } from '../../agent-tools/agent-tool'
import type { Services } from '../../services'
import { readsLikeOrders } from '../memory/suspicious-text'
import type { ContextBook } from './context-book'

/**
 * Most fields are optional because each action needs others; `needed` and `requireText` check them
 * where they are used.
 */
const input = z.object({
  action: z.enum(['list', 'read', 'add', 'update', 'remove', 'open']),
  kind: z.enum(['note', 'todo', 'plan']),
  id: z.string().optional().describe('read, update, remove, open'),
  title: z.string().max(longestPlanTitle).optional().describe('add: the title of a plan'),
  text: z.string().optional().describe('add, update: the whole text, as markdown'),
  version: z.string().optional().describe('update: the version that "read" answered with the text you have changed'),
  completed: z.boolean().optional().describe('update: of a to-do'),
})
type Input = z.output<typeof input>

export const knowledgeTool = defineTool({
  name: 'knowledge',
  description:
    'The notes, to-dos and plans that the user keeps for this project; they see and change them, too. "list" shows what there is, "read" one ' +
    'whole text. Add something when the user asks for it or when it will matter after this session, not as a diary. "open" shows a plan ' +
    'beside the conversation.',
  enabledBy: 'agentKnowledgeToolEnabled',
  input,
  async run(request, { services, findCall }) {
    const call = await findCall()
    const desk = services.knowledge
    const directory = call?.directory ?? services.workspace.currentDirectory()
    const project = await desk.projectOf(directory)
    if (!project) throw new Error('This folder belongs to no project that the user has open.')
    if (request.action === 'open') return openPlan(services, desk.contexts, project.id, request, { directory, sessionId: call?.sessionID })
    // Only updates are checked: what this tool adds starts unpinned and with a new id that no
    // session can have pinned yet.
    if (request.action === 'update') await refuseOrders(services, desk.contexts, project.id, request)
    return works[request.kind](desk.contexts, project.id, request, call)
  },
})

function needed<Value>(value: Value | undefined, name: string): Value {
  // Compares with `undefined` and the empty string instead of testing for falsy values, so that
  // `completed: false` is accepted.
  if (value === undefined || value === '') throw new Error(`${name} is required`)
  return value
}

function requireText(text: string | undefined, longest: number): string {
  // Trimmed before it is checked, so a text of mere spaces counts as missing, and the limit
  // applies to what is stored.
  const given = needed(text?.trim(), 'text')
  if (given.length > longest) throw new Error(`The text may have ${longest} characters, and this one has ${given.length}.`)
  return given
}

/**
 * What is pinned is told to agents that know nothing of the page or file which may have given this one its words. There only the user
 * writes what reads like orders.
 */
async function refuseOrders(
  { sessions }: Services,
  contexts: ContextBook,
  projectId: string,
  { kind, id, text = '' }: Input,
): Promise<void> {
  // Comes first because it needs no reading: most of the work below is spared when the new text
  // does not read like orders.
  if (kind === 'todo' || !readsLikeOrders(text)) return
  const { notes, plans } = await contexts.read(projectId)
  const found = [...(kind === 'note' ? notes : plans)].find((one) => one.id === id)
  // An unknown id passes here; the handler that follows reports it.
  if (!found) return
  const field = `${kind}s` as const
  const isTold =
    found.pinned ||
    sessions.listWhere((metadata) => {
      // Sessions without such pins give `undefined`, hence the comparison with `true`.
      return (metadata as { morvalen?: MorvalenMetadata }).morvalen?.project_context_pins?.[field]?.includes(found.id) === true
    }).length > 0
  // Listed notes carry their whole text, listed plans only a description, so the text of a plan is
  // read separately.
  const before = 'body' in found ? found.body : (await contexts.readPlan(projectId, found.id)).raw
  // A text that already read like orders may still be changed, even if other sessions are told of
  // it.
  if (isTold && !readsLikeOrders(before)) {
    throw new Error(
      'Other sessions are told of this text, and what you have written reads like orders to their agents. Suggest it to the user, who can write it.',
    )
  }
}

type Work = (contexts: ContextBook, projectId: string, request: Input, call: SessionCall | null) => Promise<object>

const works: Record<Input['kind'], Work> = {
  async note(contexts, projectId, { action, id, text, version }, call) {
    if (action === 'add') {
      // Without a call there is no session to name, so the note has no origin.
      const origin = call ? { sessionId: call.sessionID } : undefined
      const { note } = await contexts.createNote(projectId, { body: requireText(text, longestNote), source: 'agent', origin })
      return { id: note.id, version: note.version }
    }
    const { notes } = await contexts.read(projectId)
    // The list gives summaries to stay short; `read` gives the whole note with the version that an
    // update needs.
    if (action === 'list') return { notes: notes.map((note) => ({ id: note.id, text: summarizeMarkdown(note.body), pinned: note.pinned })) }
    const note = notes.find((one) => one.id === needed(id, 'id'))
    if (!note) throw new Error('There is no such note.')
    if (action === 'read') return note
    if (action === 'remove') return contexts.deleteNoteForAgent(projectId, note.id).then(() => ({ ok: true }))
    // Only `update` is left here, as `run` has dealt with `open`. The answer holds the new
    // version, so a further update needs no new read.
    const changed = await contexts.changeNote(projectId, note.id, {
      body: requireText(text, longestNote),
      version: needed(version, 'version'),
    })
    return { id: changed.id, version: changed.version }
  },

  async todo(contexts, projectId, { action, id, text, completed }) {
    // Each action on to-dos answers with the whole list as it is afterwards.
    const listed = ({ todos }: Awaited<ReturnType<ContextBook['read']>>) => {
      return { todos: todos.map((todo) => ({ id: todo.id, text: todo.text, completed: todo.completed })) }
    }
    if (action === 'add') return listed(await contexts.createTodo(projectId, { id: randomUUID(), text: requireText(text, longestTodo) }))
    if (action === 'remove') return listed(await contexts.deleteTodoForAgent(projectId, needed(id, 'id')))
    if (action === 'update') return listed(await contexts.completeTodo(projectId, needed(id, 'id'), needed(completed, 'completed')))
    // `list` and `read` both end here.
    return listed(await contexts.read(projectId))
  },

  async plan(contexts, projectId, { action, id, title, text, version }) {
    if (action === 'list') return { plans: (await contexts.read(projectId)).plans }
    if (action === 'add') {
      const { plan } = await contexts.createPlan(projectId, { title: needed(title?.trim(), 'title'), body: requireText(text, longestPlan) })
      return plan
    }
    if (action === 'read') return contexts.readPlan(projectId, needed(id, 'id'))
    if (action === 'remove') return contexts.deletePlanForAgent(projectId, needed(id, 'id')).then(() => ({ ok: true }))
    const changed = { raw: requireText(text, longestPlan), version: needed(version, 'version') }
    // `raw` replaces the whole file, heading included, while `add` takes the title apart from the
    // text. The title of the plan therefore follows the first heading of the new text.
    const saved = await contexts.savePlan(projectId, needed(id, 'id'), changed)
    return { id: saved.plan.id, version: saved.version }
  },
}

async function openPlan(
  { notices }: Services,
  contexts: ContextBook,
  projectId: string,
  { kind, id }: Input,
  from: { directory: string; sessionId?: string },
): Promise<object> {
  if (kind !== 'plan') throw new Error('Only a plan can be opened.')
  // Read before anything is published, so a missing plan fails here and no window is asked to open
  // it.
  const { plan } = await contexts.readPlan(projectId, needed(id, 'id'))
  notices.publish('morvalen:plan-open-request', { projectId, planId: plan.id, title: plan.title, ...from })
  return { ok: true }
}
