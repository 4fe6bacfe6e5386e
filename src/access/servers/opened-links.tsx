import { useEffect } from 'react'
import { followConnectLinks } from '../../runtime/desktop-windows'
import { isWindowLocked } from '../gate/session-lock'
import { offerServer } from './asked-connection'

/** Draws nothing. Offers the servers whose links somebody opens on this computer. A locked window does so by its own screen. */
export function OpenedLinks() {
  useEffect(() => followConnectLinks(offerServer, () => !isWindowLocked()), [])
  return null
}
