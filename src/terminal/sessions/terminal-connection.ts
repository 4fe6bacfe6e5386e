/*
 * Keeps one TerminalSocket for the window, made on first use, and mirrors its reports into a small
 * store. The socket calls open for each attempt, so a reconnect asks for the token and the address
 * again.
 */
import { create } from 'zustand'
import { terminalSocketPath, terminalTokenScope } from '../../contract/terminal'
import { getApiBaseUrl, onRuntimeRouteChanged } from '../../runtime/endpoint'
import { openRuntimeSocket } from '../../runtime/socket'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { ensureRealtimeAuthToken, mintRuntimeUrlToken } from '../../runtime/url-token'
import { getRuntimeUrls } from '../../runtime/urls'
import { TerminalSocket } from './terminal-socket'

/** Whether what is typed arrives. Until the first connection nobody is told of a lack. */
export const useTerminalConnection = create<{ isLost: boolean }>()(() => ({ isLost: false }))

let socket: TerminalSocket | null = null

/** The window's socket to its server. */
export function terminalSocket(): TerminalSocket {
  socket ??= new TerminalSocket(open, (isConnected) => useTerminalConnection.setState({ isLost: !isConnected }))
  return socket
}

async function open() {
  // If either promise rejects, the socket counts the attempt as failed.
  const [{ token }] = await Promise.all([mintRuntimeUrlToken(getApiBaseUrl(), terminalTokenScope), ensureRealtimeAuthToken()])
  return openRuntimeSocket(getRuntimeUrls().websocket(terminalSocketPath, undefined, token))
}

onRuntimeRouteChanged(() => void socket?.changeRoute())

registerRuntimeReset('caches', () => {
  socket?.close()
  // A closed socket never connects again, so the next caller must get a new one. Closing reports
  // nothing, hence the flag is reset by hand.
  socket = null
  useTerminalConnection.setState({ isLost: false })
})
