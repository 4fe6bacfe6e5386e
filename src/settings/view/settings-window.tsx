import { useI18n } from '../../i18n/i18n-provider'
import type { SettingsScreenProps } from '../../shell/layout-views'
import { useConfirmDialog } from '../../ui/dialogs/confirm-dialog'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialogs/dialog'
import { SettingsView, useHasOneColumn } from './settings-view'

/** A list that is open in the settings closes first. */
const openLists = '[data-slot="dropdown-menu-content"][data-open], [data-slot="select-content"][data-open]'

/** Forms that are saved by a button carry it while something is typed in them. */
const unsavedForms = '[data-settings-view] [data-unsaved="true"]'

/** The settings over the application. Where there is little room they take all of it. */
export function SettingsWindow({ open, onOpenChange }: SettingsScreenProps) {
  const { t } = useI18n()
  const hasOneColumn = useHasOneColumn()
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
        layerClassName={hasOneColumn ? 'p-0' : undefined}
        initialFocus={hasOneColumn ? undefined : findSearchField}
        className={
          hasOneColumn
            ? 'h-full max-w-none gap-0 rounded-none bg-background p-(--edges) [--edges:env(safe-area-inset-top)_env(safe-area-inset-right)_env(safe-area-inset-bottom)_env(safe-area-inset-left)]'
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
