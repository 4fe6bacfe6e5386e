import type { RouteGroup } from '../../kernel'
import { located } from '../answers'
import { searchProviders } from '../web-search'

export const webSearchRoutes: RouteGroup = (routes, kernel) => {
  routes.get(
    '/api/websearch/provider',
    located(kernel, () => searchProviders),
  )
}
