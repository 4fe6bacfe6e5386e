import { enterNeighbour } from '../sync/neighbours'
import './enterprise-policy-store'
import './loading/config-listeners'
import { markConnected, markDisconnected } from './opencode/connection-check'
import { openCodeStartGate } from './opencode/opencode-start-gate'

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('openCodeConnection', { ...openCodeStartGate, markConnected, markDisconnected })

enterNeighbour('refreshCatalogForScope', async (kind, directories) => {
  // The first screen shows none of these lists.
  const { refreshCatalogForScope } = await import('./catalogues/refresh-catalogues')
  await refreshCatalogForScope(kind, directories)
})
