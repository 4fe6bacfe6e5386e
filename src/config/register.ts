import { enterNeighbour } from '../sync/messages/neighbours'
import './enterprise-policy-store'
import './loading/config-listeners'

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('refreshCatalogForScope', async (kind, directories) => {
  // The first screen shows none of these lists.
  const { refreshCatalogForScope } = await import('./catalogues/refresh-catalogues')
  await refreshCatalogForScope(kind, directories)
})
