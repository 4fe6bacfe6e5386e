import { useEffect } from 'react'
import { followConnectLinks } from '../../runtime/desktop-windows'
import { isWindowLocked } from '../gate/session-lock'
import { askToConnect, connectAsAgreed, readServerName } from './asked-connection'

/** Draws nothing. Offers the servers whose links somebody opens on this computer. A locked window does so by its own screen. */
export function OpenedLinks() {
  useEffect(() => followConnectLinks(offerServer, () => !isWindowLocked()), [])
  return null
}

async function offerServer(text: string): Promise<void> {
  const server = readServerName(text)
  if (server !== null && (await askToConnect(server))) await connectAsAgreed(text, server)
}
