import { create } from 'zustand'
import { isConnectLink, saveServerByAddress, saveServerByLink } from '../../access/servers/add-server'
import { describeProbe } from '../../access/servers/server-status'
import { switchToServer } from '../../access/servers/switch-server'
import { translateNow as t } from '../../i18n/translate-now'
import { getRuntimeKey, renewClientToken } from '../../runtime/endpoint'
import type { DesktopHost } from '../../runtime/hosts/desktop-hosts'
import { hostRuntimeKey } from '../../runtime/hosts/host-addresses'
import { SessionAuthState } from '../../runtime/session-auth-store'

/** A link to a server that came from outside, while the window has none. */
export const useOfferedLink = create<{ link: string | null }>()(() => ({ link: null }))

/** Works with the saved server from now on. Answers what stands in the way; null when nothing does. */
export async function goToServer(host: DesktopHost): Promise<string | null> {
  if (getRuntimeKey() === hostRuntimeKey(host.id) && host.clientToken) {
    renewClientToken(host.clientToken)
    SessionAuthState.getState().markAuthenticated()
    return null
  }
  const answer = await switchToServer(host, { isSsh: false, onSshStatus() {} })
  return answer.kind === 'unusable' ? describeProbe(t, answer.result).text : null
}

/** `text`: a link that a server has made, or its address. Saves the server, too. */
export async function connectBy(text: string, isWanted: () => boolean): Promise<string | null> {
  try {
    const answer = isConnectLink(text) ? await saveServerByLink(text, isWanted) : await saveServerByAddress(text, '', isWanted)
    if (answer.kind === 'saved') return await goToServer(answer.host)
    if (answer.kind === 'cancelled') return null
    return answer.kind === 'problem' ? t(...answer.text) : describeProbe(t, answer.result).text
  } catch {
    return t('settings.remoteInstances.direct.error.notSaved')
  }
}
