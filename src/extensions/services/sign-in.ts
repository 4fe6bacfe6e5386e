import { openAccountOf } from '../settings/open-account'
import { startExtensionSignIn } from '../state/extension-sign-ins'
import { askConnection, readConnection } from '../state/connections-store'
import { findGuest } from '../state/guests-store'

/** Shows where the user signs in for an extension. Where only a page of the service is missing, that is on its way. */
export async function signInFor(guestId: string): Promise<void> {
  const integration = findGuest(guestId)?.integration
  if (!integration) return
  await askConnection(guestId)
  const { hasClient, connection } = readConnection(guestId)
  if (integration.auth === 'oauth' && hasClient && !connection.connected) void startExtensionSignIn(guestId, integration.name)
  openAccountOf(guestId)
}
