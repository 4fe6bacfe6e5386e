import { translateNow as t } from '../../i18n/translate-now'
import { renewClientToken } from '../../runtime/endpoint'
import { isCurrentHost } from '../../runtime/hosts/current-host'
import type { DesktopHost } from '../../runtime/hosts/desktop-hosts'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { noteAttention } from '../../sessions/attention'
import { returnToChat } from '../../shell/show-chat'
import { toast } from '../../ui/toast'
import { isConnectLink, type SaveAnswer, saveServerByAddress, saveServerByLink } from './add-server'
import { describeProbe } from './server-status'
import { noteChoice, switchToServer } from './switch-server'

/** Works with the saved server from now on. Answers what stands in the way; null when nothing does, or when it is no longer wanted. */
export async function goToServer(host: DesktopHost, isWanted?: () => boolean): Promise<string | null> {
  if (isCurrentHost(host) && host.clientToken) {
    renewClientToken(host.clientToken)
    SessionAuthState.getState().markAuthenticated()
    return null
  }
  const answer = await switchToServer(host, { isSsh: false, onSshStatus() {}, isWanted })
  return answer.kind === 'unusable' ? describeProbe(t, answer.result).text : null
}

/** Whoever has gone on meanwhile, to another chat or with a sentence, is not moved: the rest of it would land at the new server. */
async function connect(save: Promise<SaveAnswer>, isWanted: () => boolean): Promise<string | null> {
  const [attention, hasChosen] = [noteAttention(), noteChoice()]
  try {
    const answer = await save
    if (answer.kind === 'saved') {
      const isStill = () => isWanted() && !attention.hasMoved()
      const isNext = isStill() && !hasChosen()
      const problem = isNext ? await goToServer(answer.host, isStill) : null
      // To find the way there takes a while, too.
      const isLeft = attention.runtime.isCurrent() && !isCurrentHost(answer.host)
      if (!isNext || (problem === null && isLeft)) offerToGo(answer.host)
      return problem
    }
    if (answer.kind === 'cancelled' || !isWanted()) return null
    return answer.kind === 'problem' ? t(...answer.text) : describeProbe(t, answer.result).text
  } catch {
    return t('settings.remoteInstances.direct.error.notSaved')
  }
}

/** For a server that was saved while the user has gone on with something else. */
export function offerToGo(host: DesktopHost): void {
  const go = async () => {
    // What is half typed over the chat is for the present server.
    if (!(await returnToChat())) return false
    const problem = await goToServer(host)
    if (problem) toast.error(host.label, { description: problem })
  }
  toast.success(t('mobile.connect.added', { server: host.label }), {
    duration: 10_000,
    action: { label: t('mobile.connect.action'), onClick: go },
  })
}

export type Connect = (text: string, isWanted: () => boolean) => Promise<string | null>

/** Saves the server that has made the link, and goes there. */
export const connectByLink: Connect = (link, isWanted) => connect(saveServerByLink(link, isWanted), isWanted)

/** The same for a link or an address. */
export const connectBy: Connect = (text, isWanted) =>
  isConnectLink(text) ? connectByLink(text, isWanted) : connect(saveServerByAddress(text, '', isWanted, { isSeparate: true }), isWanted)
