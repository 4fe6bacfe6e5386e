import { z } from 'zod'
import type { RouteGroup } from '../../kernel'
import { located, readQuery } from '../answers'
import { readBranch, readChanges } from '../working-changes'

const diffQuery = z.object({ mode: z.enum(['working', 'branch']), context: z.coerce.number().int().min(0).max(100_000).optional() })

export const vcsRoutes: RouteGroup = (routes, kernel) => {
  routes.get('/api/vcs', located(kernel, async ({ directory }) => ({ branch: await readBranch(directory) })))

  routes.get('/api/vcs/status', located(kernel, async ({ directory }) =>
    (await readChanges(directory, 'working', 0)).map(({ patch: _, ...status }) => status)))

  routes.get('/api/vcs/diff', located(kernel, ({ directory }, context) => {
    const { mode, context: lines } = readQuery(context, diffQuery)
    return readChanges(directory, mode, lines)
  }))
}
