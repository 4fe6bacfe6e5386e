import { useI18n } from '../../i18n/i18n-provider'
import type { SettingsScreenProps } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialogs/dialog'
import { SettingsView } from './settings-view'

/** A list that is open in the settings closes first. */
const openLists = '[data-slot="dropdown-menu-content"][data-open], [data-slot="select-content"][data-open]'

/** The settings over the application. On a phone they take all of it. */
export function SettingsWindow({ open, onOpenChange }: SettingsScreenProps) {
  const { t } = useI18n()
  const isMobile = useUIStore((state) => state.isMobile)
  const change = (isOpen: boolean) => {
    if (isOpen || !document.querySelector(openLists)) onOpenChange(isOpen)
  }
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent
        showCloseButton={false}
        initialFocus={isMobile ? undefined : findSearchField}
        className={
          isMobile
            ? 'h-dvh max-h-none max-w-none gap-0 rounded-none p-0'
            : 'h-[85%] max-h-[900px] w-[90%] max-w-[1200px] gap-0 overflow-hidden p-0'
        }
      >
        <DialogTitle className="sr-only">{t('settings.view.home.title')}</DialogTitle>
        <DialogDescription className="sr-only">{t('settings.window.description')}</DialogDescription>
        <SettingsView onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

function findSearchField(): HTMLElement | true {
  return document.querySelector<HTMLElement>('[data-settings-view] [data-settings-search]') ?? true
}
