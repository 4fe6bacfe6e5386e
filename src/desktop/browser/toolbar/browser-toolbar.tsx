/*
 * Draws the row of controls for a page: back, forward, one button that both reloads and stops, the
 * address field, and the tools that the caller passes as children. It keeps no state of its own.
 * The history flags, the loading flag and the address come in as props, and each press of its own
 * buttons goes back out through a callback.
 */
import type { ComponentProps, ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { IconButton } from '../../../ui/icon-button'
import { PanelToolbar } from '../../../ui/panel-toolbar'
import { AddressField } from './address-field'

type BrowserToolbarProps = ComponentProps<typeof AddressField> & {
  canGoBack: boolean
  canGoForward: boolean
  /** Only where loading can be stopped. */
  isLoading?: boolean
  onBack(): void
  onForward(): void
  /** Stops, while the page is loading. */
  onReload(): void
  /** Further tools. */
  children: ReactNode
}

export function BrowserToolbar(props: BrowserToolbarProps) {
  // Whatever is not taken out by name here goes on to AddressField unchanged, so a prop added to
  // that field needs no change in this component. The reload button also reads the address from
  // the rest, and is disabled while it is empty.
  const { canGoBack, canGoForward, isLoading = false, onBack, onForward, onReload, children, ...field } = props
  const { t } = useI18n()
  return (
    <PanelToolbar canWrap className="gap-0.5">
      <IconButton icon="arrow-left" label={t('contextPanel.browser.back')} disabled={!canGoBack} onClick={onBack} />
      <IconButton icon="arrow-right" label={t('contextPanel.browser.forward')} disabled={!canGoForward} onClick={onForward} />
      <IconButton
        icon={isLoading ? 'close' : 'refresh'}
        label={t(isLoading ? 'contextPanel.browser.stop' : 'contextPanel.browser.reload')}
        disabled={!field.address}
        className="me-1"
        onClick={onReload}
      />
      <AddressField {...field} />
      <div className="ms-1 flex shrink-0 items-center gap-0.5">{children}</div>
    </PanelToolbar>
  )
}
