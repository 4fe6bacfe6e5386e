import { useI18n } from '../../i18n/i18n-provider'
import type { SettingsScreenProps } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { useConfirmDialog } from '../../ui/dialogs/confirm-dialog'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialogs/dialog'
import { SettingsView } from './settings-view'

/** A list that is open in the settings closes first. */
const openLists = '[data-slot="dropdown-menu-content"][data-open], [data-slot="select-content"][data-open]'

/** Forms that are saved by a button carry it while something is typed in them. */
const unsavedForms = '[data-settings-view] [data-unsaved="true"]'

/** The settings over the application. On a phone they take all of it. */
export function SettingsWindow({ open, onOpenChange }: SettingsScreenProps) {
  const { t } = useI18n()
  const isMobile = useUIStore((state) => state.isMobile)
  const { confirm, dialog } = useConfirmDialog()
  const close = async () => {
    const question = {
      title: t('settings.window.unsaved.question'),
      message: t('settings.window.unsaved.message'),
      action: t('settings.window.unsaved.close'),
      destructive: true,
    }
    if (!document.querySelector(unsavedForms) || (await confirm(question))) onOpenChange(false)
  }
  const change = (isOpen: boolean) => {
    if (isOpen) onOpenChange(true)
    else if (!document.querySelector(openLists)) void close()
  }
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent
        showCloseButton={false}
        layerClassName={isMobile ? 'px-0 pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]' : undefined}
        initialFocus={isMobile ? undefined : findSearchField}
        className={
          isMobile
            ? 'h-full max-h-none max-w-none gap-0 rounded-none p-0'
            : 'h-[85%] max-h-[900px] w-[90%] max-w-[1200px] gap-0 overflow-hidden p-0'
        }
      >
        <DialogTitle className="sr-only">{t('settings.view.home.title')}</DialogTitle>
        <DialogDescription className="sr-only">{t('settings.window.description')}</DialogDescription>
        <SettingsView onClose={() => void close()} />
        {dialog}
      </DialogContent>
    </Dialog>
  )
}

function findSearchField(): HTMLElement | true {
  return document.querySelector<HTMLElement>('[data-settings-view] [data-settings-search]') ?? true
}
