/*
 * Lets windows read, add, edit and delete memory entries over HTTP. Each request passes a check of
 * the setting first; single entries are then addressed by scope and project id from the query, and
 * the memory book does the work.
 */
import type { Context } from 'hono'
import { memoryChangeSchema, memoryDisabledCode, memoryScopes, newMemorySchema } from '../../../src/contract/agent-memory'
import { readSetting } from '../../../src/contract/settings'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Room } from '../../services'
import { placeOf } from './memory-book'

/** What the agent remembers, for windows. */
export const agentMemoryRoom: Room<'knowledge'> = ({ http }, { knowledge, settings }) => {
  const { memory } = knowledge
  const base = '/api/agent-memory'

  // Registered ahead of the routes because Hono runs handlers in that order. The pattern also
  // matches the bare base path, so adding an entry is covered.
  http.use(`${base}/*`, async (_context, next) => {
    if (!readSetting(settings.read(), 'agentMemoryToolEnabled')) {
      throw new HttpFailure(403, 'The agent’s memory is switched off.', { code: memoryDisabledCode })
    }
    await next()
  })

  function placeNamedBy({ req }: Context) {
    // Compared with the known scopes, so a missing or misspelt one ends in a 400.
    const scope = memoryScopes.find((known) => known === req.query('scope'))
    if (!scope) throw new HttpFailure(400, 'Which scope?')
    return placeOf(scope, req.query('projectId'))
  }

  // Without a project id only global entries are answered.
  http.get(`${base}/all`, async ({ req }) => answerJson(await memory.listAll(req.query('projectId') ?? null)))
  http.post(base, async (context) => {
    return answerJson({ entry: await memory.create(placeNamedBy(context), await readBody(context.req.raw, newMemorySchema)) })
  })
  http.patch(`${base}/:id`, async (context) => {
    const change = await readBody(context.req.raw, memoryChangeSchema)
    return answerJson({ entry: await memory.edit(placeNamedBy(context), context.req.param('id'), change) })
  })
  http.delete(`${base}/:id`, async (context) =>
    answerJson({ removed: await memory.remove(placeNamedBy(context), context.req.param('id')) }),
  )
}
