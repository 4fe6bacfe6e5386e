import { isRecord } from '../../lib/is-record'
import { getDesktopBridge, invokeDesktopCommand } from '../desktop-bridge'
import type { DesktopHost } from './desktop-hosts'
import { hostApiUrl } from './host-addresses'

// What the desktop shell does with its own server and with further windows.

/** The token of this application at the shell's own server. */
export async function getLocalClientToken(): Promise<string | null> {
  const answer = getDesktopBridge() ? await invokeDesktopCommand('desktop_get_local_client_token').catch(() => null) : null
  return isRecord(answer) && typeof answer.token === 'string' ? answer.token : null
}

/** True: the shell itself has taken the window back to its own server. */
export async function returnToLocalRuntime(): Promise<boolean> {
  const answer = getDesktopBridge() ? await invokeDesktopCommand('desktop_return_to_local').catch(() => null) : null
  return isRecord(answer) && answer.returned === true
}

/** Rejects when the shell can't open it. */
export async function openInstanceWindow(host: DesktopHost): Promise<void> {
  if (host.relay && host.id !== 'local') return void (await invokeDesktopCommand('desktop_open_host_window', { hostId: host.id }))
  const clientToken = host.id === 'local' ? await getLocalClientToken() : host.clientToken
  const { requestHeaders } = host
  await invokeDesktopCommand('desktop_open_url_window', {
    url: hostApiUrl(host), ...(clientToken && { clientToken }), ...(requestHeaders && { requestHeaders }),
  })
}
