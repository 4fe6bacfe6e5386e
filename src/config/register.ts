import { enterNeighbour } from '../sync/messages/neighbours'
import './config-listeners'
import './enterprise-policy-store'

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('refreshCatalogForScope', async (kind, directories) => {
  // The first screen shows none of these lists.
  const { refreshCatalogForScope } = await import('./catalogues/refresh-catalogues')
  await refreshCatalogForScope(kind, directories)
})
