import { z } from 'zod'
import { readInput } from '../../http/input'
import type { RouteGroup } from '../../kernel'
import { located } from '../answers'
import { chosenSearch, searchProviders, searchTheWeb } from '../web-search'

const search = z.object({ query: z.string().min(1), providerID: z.string().optional() })

export const webSearchRoutes: RouteGroup = (routes, kernel) => {
  routes.get('/api/websearch/provider', located(kernel, () => searchProviders))

  routes.post('/api/websearch', located(kernel, async (location, context) => {
    const { query, providerID } = await readInput(context, search)
    const chosen = await chosenSearch(location)
    const used = providerID ?? (chosen && chosen !== 'random' ? chosen : searchProviders[0]!.id)
    return { providerID: used, results: searchTheWeb(query, used) }
  }))
}
