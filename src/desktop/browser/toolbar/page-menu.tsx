/*
 * Draws the menu of actions for one browser tab. Reloading, zooming and the developer tools go
 * straight to the tab, while clearing cookies or cache runs through one shared function that
 * reports the outcome in a toast. The address and the zoom are props, so the menu shows what the
 * caller last passed, and its button is disabled without an address.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { previewUrlHost } from '../../../shell/context-panel/preview-urls'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { IconButton } from '../../../ui/icon-button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../ui/popups/dropdown-menu'
import { toast } from '../../../ui/toast'
import { openOutside } from '../open-outside'
import type { PageTab } from '../page-view/page-tab'

/** What is done with a page now and then. */
export function PageMenu({ tab, directory, address, zoom }: { tab: PageTab; directory: string; address: string; zoom: number }) {
  const { t } = useI18n()
  // A failed clearData ends in a toast and is not thrown on, which is why the menu items can drop
  // the promise with void.
  const clear = async (what: 'cookies' | 'cache') => {
    try {
      await tab.clearData(what, address)
      toast.success(t('contextPanel.browser.cleared'))
    } catch (error) {
      toast.failure(t('contextPanel.browser.clearFailed'), error)
    }
  }
  const clearCookies = async () => {
    const question = {
      title: t('contextPanel.browser.clearCookies.title', { site: previewUrlHost(address) }),
      message: t('contextPanel.browser.clearCookies.message'),
      action: t('contextPanel.browser.clearCookies.action'),
      destructive: true,
    }
    // Cookies go only after a yes; the cache is cleared without a question. The question and the
    // clearing use the address of the same render, so the site that was named is the one that is
    // cleared, even if the page moves on while the dialog is open.
    if (await confirmQuestion.ask(question)) await clear('cookies')
  }
  // A plain function called during rendering, not a component. The extra props are spread last and
  // so win over onSelect. The zoom steps use them to keep the menu open for several presses; the
  // reset passes none, and its item is there only while the zoom differs from 100.
  const item = (icon: IconName, label: string, onSelect: () => void, more = {}) => (
    <DropdownMenuItem onSelect={onSelect} {...more}>
      <Icon name={icon} />
      {label}
    </DropdownMenuItem>
  )
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="more-2" label={t('contextPanel.browser.more')} disabled={!address} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-56">
        {item('external-link', t('contextPanel.browser.openExternal'), () => void openOutside(address, directory))}
        {item('restart', t('contextPanel.browser.hardReload'), () => tab.reloadWithoutCache())}
        <DropdownMenuSeparator />
        {item('add', t('contextPanel.browser.zoomIn'), () => tab.zoomBy(1), { closeOnClick: false })}
        {item('subtract', t('contextPanel.browser.zoomOut'), () => tab.zoomBy(-1), { closeOnClick: false })}
        {zoom !== 100 && item('search', t('contextPanel.browser.zoomReset', { percent: zoom }), () => tab.setZoom(100))}
        <DropdownMenuSeparator />
        {item('delete-bin', t('contextPanel.browser.clearCookies'), () => void clearCookies())}
        {item('database-2', t('contextPanel.browser.clearCache'), () => void clear('cache'))}
        <DropdownMenuSeparator />
        {item('terminal-box', t('contextPanel.browser.devTools'), () => tab.view.openDevTools())}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
