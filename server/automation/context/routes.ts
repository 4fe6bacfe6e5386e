/*
 * Turns HTTP requests into calls on the project contexts and on the list of what was removed, and
 * their results into JSON. The handlers take ids from the path, read bodies against a schema, and
 * leave versions, conflicts and storage to the objects behind them; no state is kept here. The
 * routes for removals stand outside the project path, as the removal's own id is enough to undo
 * it.
 */
import type { Context } from 'hono'
import { z } from 'zod'
import {
  newNoteSchema,
  newPlanSchema,
  newTodoSchema,
  noteChangeSchema,
  planChangeSchema,
  planSessionSchema,
  planTextChangeSchema,
  todoChangeSchema,
  todoListSchema,
} from '../../../src/contract/project-context'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import type { Room } from '../../services'

/** The notes, to-dos and plans of a project, for windows. */
export const projectContextRoom: Room<'knowledge'> = ({ http }, { knowledge }) => {
  const { contexts, removals } = knowledge
  const base = '/api/projects/:projectId/context'
  // The path of each route that calls this names the parameter. In a route without it, undefined
  // would be handed on as if it were a string.
  const projectOf = ({ req }: Context) => req.param('projectId')!
  const idOf = ({ req }: Context) => req.param('id')!

  http.get('/api/knowledge-removals', async () => answerJson(await removals.listUnseen()))
  // Reading the list marks nothing as seen; a window has to send the ids here before they stop
  // being listed.
  http.post('/api/knowledge-removals/seen', async ({ req }) => {
    await removals.noteSeen((await readBody(req.raw, z.object({ ids: z.array(z.string()) }))).ids)
    return answerJson({ ok: true })
  })
  http.post('/api/knowledge-removals/:id/undo', async (context) => {
    await removals.undo(idOf(context))
    return answerJson({ ok: true })
  })

  http.get(base, async (context) => answerJson(await contexts.read(projectOf(context))))

  http.post(`${base}/todos`, async (context) => {
    return answerJson(await contexts.createTodo(projectOf(context), await readBody(context.req.raw, newTodoSchema)))
  })
  // The list sets the order and also deletes: a to-do that the window knew and left out is gone,
  // while one that it had not seen yet stays.
  http.put(`${base}/todos`, async (context) => {
    return answerJson(await contexts.arrangeTodos(projectOf(context), await readBody(context.req.raw, todoListSchema)))
  })
  http.patch(`${base}/todos/:id`, async (context) => {
    const { completed } = await readBody(context.req.raw, todoChangeSchema)
    return answerJson(await contexts.completeTodo(projectOf(context), idOf(context), completed))
  })
  http.delete(`${base}/todos/:id`, async (context) => answerJson(await contexts.deleteTodo(projectOf(context), idOf(context))))

  http.post(`${base}/notes`, async (context) => {
    return answerJson(await contexts.createNote(projectOf(context), await readBody(context.req.raw, newNoteSchema)))
  })
  http.patch(`${base}/notes/:id`, async (context) => {
    const change = await readBody(context.req.raw, noteChangeSchema)
    return answerJson({ note: await contexts.changeNote(projectOf(context), idOf(context), change) })
  })
  http.delete(`${base}/notes/:id`, async (context) => answerJson(await contexts.deleteNote(projectOf(context), idOf(context))))

  http.post(`${base}/plans`, async (context) => {
    return answerJson(await contexts.createPlan(projectOf(context), await readBody(context.req.raw, newPlanSchema)))
  })
  http.get(`${base}/plans/:id`, async (context) => answerJson(await contexts.readPlan(projectOf(context), idOf(context))))
  http.put(`${base}/plans/:id`, async (context) => {
    const change = await readBody(context.req.raw, planTextChangeSchema)
    return answerJson(await contexts.savePlan(projectOf(context), idOf(context), change))
  })
  http.patch(`${base}/plans/:id`, async (context) => {
    const { plan } = await contexts.changePlan(projectOf(context), idOf(context), await readBody(context.req.raw, planChangeSchema))
    return answerJson({ plan })
  })
  http.put(`${base}/plans/:id/session`, async (context) => {
    // Goes through the same method as the route before, but answers with the changed context
    // instead of the plan alone.
    const { context: changed } = await contexts.changePlan(
      projectOf(context),
      idOf(context),
      await readBody(context.req.raw, planSessionSchema),
    )
    return answerJson({ context: changed })
  })
  // Registers two routes. The constant is a new one in each round, so the handler for share passes
  // true to movePlan and the one for unshare passes false.
  for (const way of ['share', 'unshare'] as const) {
    http.post(`${base}/plans/:id/${way}`, async (context) => {
      return answerJson({ context: await contexts.movePlan(projectOf(context), idOf(context), way === 'share') })
    })
  }
  http.delete(`${base}/plans/:id`, async (context) => answerJson(await contexts.deletePlan(projectOf(context), idOf(context))))
}
