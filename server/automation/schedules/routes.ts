/*
 * Offers the scheduled tasks of a project over HTTP, and opens the desk behind them as soon as the
 * room is set up. Bodies are read through a schema before the desk is asked. Routes that change a
 * task tell open pages and answer with the new list, while a run answers with itself.
 */
import type { Context } from 'hono'
import {
  loopSwitchSchema,
  runRequestSchema,
  saveTaskSchema,
  targetCandidatesSchema,
  taskSwitchSchema,
} from '../../../src/contract/scheduled-tasks'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import type { Room } from '../../services'
import { openWhenAsked } from '../../storage/json-file'
import { findEligibleTargets } from './targets'
import { TaskDesk } from './task-desk'

/** Prompts that the server sends by itself. */
export const scheduledTasksRoom: Room = ({ http }, services) => {
  // Each handler awaits this for itself, so a request that comes early waits until the desk is
  // there.
  const open = openWhenAsked(() => TaskDesk.open(services))
  // Tasks run whether or not anybody asks for them.
  open().catch((error: unknown) => services.log.warn('schedules', 'The scheduled tasks could not be read', error))

  const base = '/api/projects/:projectId/scheduled-tasks'
  const answerList = async (context: Context) => answerJson({ tasks: await (await open()).list(context.req.param('projectId')!) })
  // Called only after the change was awaited: whoever reloads on this notice finds the new state,
  // and a change that throws is not announced.
  const answerChangedList = (context: Context) => {
    services.notices.publish('morvalen:scheduled-tasks-changed', { projectId: context.req.param('projectId')! })
    return answerList(context)
  }
  const idsOf = ({ req }: Context) => [req.param('projectId')!, req.param('taskId')!] as const

  http.get(base, answerList)
  http.put(base, async (context) => {
    const { task, ...options } = await readBody(context.req.raw, saveTaskSchema)
    await (await open()).save(context.req.param('projectId'), task, options)
    return answerChangedList(context)
  })
  // Asks about sessions and not about tasks, so it doesn't need the desk.
  http.post(`${base}/targets/eligible`, async (context) => {
    const { candidates } = await readBody(context.req.raw, targetCandidatesSchema)
    const ids = candidates.map(({ sessionId }) => sessionId)
    return answerJson({ eligible: await findEligibleTargets(services, context.req.param('projectId'), ids) })
  })
  http.patch(`${base}/:taskId`, async (context) => {
    const { enabled } = await readBody(context.req.raw, taskSwitchSchema)
    await (await open()).switch(...idsOf(context), enabled)
    return answerChangedList(context)
  })
  http.delete(`${base}/:taskId`, async (context) => {
    await (await open()).delete(...idsOf(context))
    return answerChangedList(context)
  })
  // The requestId lets a client whose answer was lost ask again and get the same run.
  http.post(`${base}/:taskId/run`, async (context) => {
    const { requestId } = await readBody(context.req.raw, runRequestSchema)
    return answerJson(await (await open()).run(...idsOf(context), requestId))
  })

  const loopFile = `${base}/:taskId/loop-file`
  http.get(loopFile, async (context) => answerJson(await (await open()).readLoop(...idsOf(context))))
  http.patch(loopFile, async (context) => {
    await (await open()).switchLoop(...idsOf(context), await readBody(context.req.raw, loopSwitchSchema))
    return answerChangedList(context)
  })
  http.delete(loopFile, async (context) => {
    await (await open()).deleteLoop(...idsOf(context))
    return answerChangedList(context)
  })
}
