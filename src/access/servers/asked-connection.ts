import { translateNow as t } from '../../i18n/translate-now'
import { parseConnectLink } from '../../runtime/hosts/connect-link'
import { returnToChat } from '../../shell/show-chat'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { connectByLink } from './go-to-server'
import { describePlaces } from './link-places'

// For links to servers that come from outside. Any page can open one: nobody is connected unasked.

/** The server's addresses in the link, for people. Null: it is none, which the user is told. */
export function readServerName(text: string): string | null {
  const link = parseConnectLink(text)
  if (!link) toast.error(t('settings.remoteInstances.direct.error.invalidConnectLink'))
  return link && describePlaces(link)
}

/** Of several links only the newest is asked about: a page could open hundreds. */
let newest = new AbortController()

export function askToConnect(server: string): Promise<boolean> {
  newest.abort()
  newest = new AbortController()
  const question = {
    title: t('mobile.connect.question', { server }),
    message: t('mobile.connect.questionDescription'),
    action: t('mobile.connect.action'),
  }
  return confirmQuestion.ask(question, newest.signal)
}

/** For whoever has answered elsewhere. */
export const stopAskingToConnect = (): void => newest.abort()

export async function offerServer(text: string): Promise<void> {
  const server = readServerName(text)
  if (server !== null && (await askToConnect(server))) await connectAsAgreed(text, server)
}

/** After the user has agreed. */
export async function connectAsAgreed(text: string, server: string): Promise<void> {
  if (!(await returnToChat())) return
  const notice = toast.loading(t('mobile.connect.connecting'))
  const problem = await connectByLink(text, () => true)
  toast.dismiss(notice)
  // The link may still be good.
  const action = { label: t('common.tryAgain'), onClick: () => void connectAsAgreed(text, server) }
  if (problem) toast.error(server, { description: problem, action })
}
