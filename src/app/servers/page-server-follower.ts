/*
 * Works only in the web runtime and draws nothing. One effect reports a server change already
 * noted, then registers for the next one; when that comes, it cuts the page off, warns without a
 * time limit and reloads.
 */
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { cutOff, isCutOff } from '../../runtime/hosts/host-routes'
import { keepToPageServer, noteServerChange } from '../../runtime/page-server'
import { isWebRuntime } from '../../runtime/platform'
import { askServerId } from '../../runtime/server-identity'
import { toast } from '../../ui/toast'
import { untilNothingIsTyped } from '../../ui/typed-text'

/** Begins anew with another server that answers at the page's address. What is half typed can still be copied. */
export function PageServerFollower() {
  const { t } = useI18n()
  useEffect(() => {
    if (!isWebRuntime()) return
    if (noteServerChange())
      toast.info(t('startup.otherServerHere.title'), { description: t('startup.otherServerHere.kept'), duration: 10_000 })
    const stop = keepToPageServer(() => {
      // The first call cuts the page off, so a repeated one neither warns again nor arms a second
      // reload.
      if (isCutOff()) return
      cutOff()
      const reload = () => window.location.reload()
      toast.warning(t('startup.otherServerHere.title'), {
        id: 'other-server-here',
        description: t('startup.otherServerHere.description'),
        duration: Infinity,
        action: { label: t('commandPalette.item.reloadUi'), onClick: reload },
      })
      // This reload waits until nothing is typed, whereas the button in the notice reloads at
      // once.
      void untilNothingIsTyped().then(reload)
    })
    void askServerId()
    return stop
  }, [t])
  return null
}
