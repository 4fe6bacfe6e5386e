import { z } from 'zod'
import { pathPart } from '../../http/input'
import type { RouteGroup } from '../../kernel'
import { shellsOf } from '../../tools/shells'
import { done, located, readQuery } from '../answers'

const outputQuery = z.object({
  cursor: z.coerce.number().int().min(0).optional(),
  limit: z.coerce.number().int().min(0).optional(),
})

export const shellRoutes: RouteGroup = (routes, kernel) => {
  const shells = shellsOf(kernel)

  routes.get(
    '/api/shell',
    located(kernel, ({ directory }) => shells.running(directory)),
  )

  routes.get(
    '/api/shell/:id/output',
    located(kernel, (_, context) => shells.output(pathPart(context, 'id'), readQuery(context, outputQuery))),
  )

  routes.delete(
    '/api/shell/:id',
    done(kernel, (_, context) => shells.remove(pathPart(context, 'id'))),
  )
}
