import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { z } from 'zod'
import { ApiError } from '../../http/errors'
import { pathPart, readInput } from '../../http/input'
import type { RouteGroup } from '../../kernel'
import { shellsOf } from '../../tools/shells'
import { done, located, readQuery } from '../answers'

const newShell = z.object({
  command: z.string().min(1),
  cwd: z.string().optional(),
  timeout: z.number().int().min(0),
  metadata: z.record(z.string(), z.json()).optional(),
})
const newTimeout = z.object({ timeout: z.number().int().min(0) })
const outputQuery = z.object({
  cursor: z.coerce.number().int().min(0).optional(),
  limit: z.coerce.number().int().min(0).optional(),
})

export const shellRoutes: RouteGroup = (routes, kernel) => {
  const shells = shellsOf(kernel)

  routes.get('/api/shell', located(kernel, ({ directory }) => shells.running(directory)))

  routes.post('/api/shell', located(kernel, async ({ directory }, context) => {
    const input = await readInput(context, newShell)
    const cwd = resolve(directory, input.cwd ?? '.')
    const folder = await stat(cwd).catch(() => null)
    if (!folder?.isDirectory()) throw new ApiError('InvalidRequestError', `There is no folder ${cwd}.`, { field: 'cwd' })
    return shells.start({ ...input, directory, cwd })
  }))

  routes.get('/api/shell/:id', located(kernel, (_, context) => shells.get(pathPart(context, 'id'))))

  routes.patch('/api/shell/:id/timeout', located(kernel, async (_, context) =>
    shells.limit(pathPart(context, 'id'), (await readInput(context, newTimeout)).timeout)))

  routes.get('/api/shell/:id/output', located(kernel, (_, context) =>
    shells.output(pathPart(context, 'id'), readQuery(context, outputQuery))))

  routes.delete('/api/shell/:id', done(kernel, (_, context) => shells.remove(pathPart(context, 'id'))))
}
