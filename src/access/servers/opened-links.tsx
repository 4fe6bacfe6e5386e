import { useEffect } from 'react'
import { takeOpenedConnectLinks } from '../../runtime/desktop-windows'
import { isDesktopShell } from '../../runtime/platform'
import { askToConnect, connectAsAgreed, readServerName } from './asked-connection'

/** Draws nothing. Offers the servers whose links somebody opens on this computer. */
export function OpenedLinks() {
  useEffect(() => {
    if (!isDesktopShell()) return undefined
    const take = async () => {
      for (const link of await takeOpenedConnectLinks()) await offerServer(link)
    }
    window.addEventListener('morvalen:host-actions-ready', take)
    void take()
    return () => window.removeEventListener('morvalen:host-actions-ready', take)
  }, [])
  return null
}

async function offerServer(text: string): Promise<void> {
  const server = readServerName(text)
  if (server !== null && (await askToConnect(server))) await connectAsAgreed(text, server)
}
