/*
 * Leads from one overlay to another through the shared UI store, once the open forms let go.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useLayoutViews } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { leaveForms } from '../../shell/unsaved-forms'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'

/** From the settings to the catalog of integrations. Draws nothing where there is none. */
export function BrowseCatalogButton() {
  const { t } = useI18n()
  // Only undefined means that there is no catalog; false is one that is closed, and keeps the
  // button.
  const hasCatalog = useLayoutViews(({ pages }) => pages.isIntegrationsCatalogOpen !== undefined)
  const browse = () => {
    const { setSettingsDialogOpen, setIntegrationsCatalogOpen } = useUIStore.getState()
    // Both switches wait in the callback: outside it, the settings would close before leaveForms
    // had dealt with the forms.
    void leaveForms(() => {
      setSettingsDialogOpen(false)
      setIntegrationsCatalogOpen(true)
    })
  }
  return (
    hasCatalog && (
      <Button variant="outline" size="sm" onClick={browse}>
        <Icon name="puzzle" />
        {t('integrationsCatalog.page.browse')}
      </Button>
    )
  )
}
