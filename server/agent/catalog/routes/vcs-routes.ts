import type { RouteGroup } from '../../kernel'
import { located } from '../answers'
import { readBranch } from '../branch'

export const vcsRoutes: RouteGroup = (routes, kernel) => {
  routes.get(
    '/api/vcs',
    located(kernel, async ({ directory }) => ({ branch: await readBranch(directory) })),
  )
}
