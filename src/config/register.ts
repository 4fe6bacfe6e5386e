import { enterNeighbour } from '../sync/messages/neighbours'
import { registerWindowDialog } from '../shell/window-parts'
import './config-listeners'
import './enterprise-policy-store'

registerWindowDialog(() => import('../ui/dialogs/confirm-dialog').then((module) => module.WindowConfirmDialog))

// What the live copy of OpenCode's data asks of this room. Every page imports this file once.

enterNeighbour('refreshCatalogForScope', async (kind, directories) => {
  // The first screen shows none of these lists.
  const { refreshCatalogForScope } = await import('./catalogues/refresh-catalogues')
  await refreshCatalogForScope(kind, directories)
})
