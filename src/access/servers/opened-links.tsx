import { useEffect } from 'react'
import { translateNow as t } from '../../i18n/translate-now'
import { takeOpenedConnectLinks } from '../../runtime/desktop-windows'
import { nameOfLink, parseConnectLink } from '../../runtime/hosts/connect-link'
import { isDesktopShell } from '../../runtime/platform'
import { returnToChat } from '../../shell/show-chat'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { connectByLink } from './go-to-server'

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

/** Any page can open a link: nobody is connected unasked. */
async function offerServer(text: string): Promise<void> {
  const link = parseConnectLink(text)
  if (!link) return void toast.error(t('settings.remoteInstances.direct.error.invalidConnectLink'))
  const server = nameOfLink(link)
  const isMeant = await confirmQuestion.ask({
    title: t('mobile.connect.question', { server }), message: t('mobile.connect.questionDescription'), action: t('mobile.connect.action'),
  })
  if (!isMeant || !(await returnToChat())) return
  const notice = toast.loading(t('mobile.connect.connecting'))
  const problem = await connectByLink(text, () => true)
  toast.dismiss(notice)
  if (problem) toast.error(server, { description: problem })
}
