import { enterNeighbour } from '../sync/neighbours'
import './config-listeners'
import './enterprise-policy-store'

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('refreshCatalogForScope', async (kind, directories) => {
  // The first screen shows none of these lists.
  const { refreshCatalogForScope } = await import('./refresh-catalogues')
  await refreshCatalogForScope(kind, directories)
})
