/*
 * A settings row whose button opens the theme import dialog, which is loaded through a dynamic
 * import. A counter of openings and an open flag drive it together: the counter decides whether
 * the dialog is mounted at all and serves as its key, the flag whether it is open. Closing lowers
 * only the flag, so the same dialog stays mounted until the next opening replaces it.
 */
import { useState } from 'react'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { Icon } from '../../../../ui/icons/icon'
import { LateDialog } from '../../../../ui/late-view'
import { SettingsCardRow } from '../../../../kit/settings/settings-card'

/**
 * Kept outside the component so that the function stays the same from render to render. import()
 * resolves to the whole module, so the named export is picked out of it.
 */
const loadDialog = () => import('./theme-import-dialog').then((module) => module.ThemeImportDialog)

export function ThemeImportRow() {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  /** Each opening begins anew. */
  const [opening, setOpening] = useState(0)
  // Also handed over as `onFailure`: a dialog that can't be loaded leaves the row closed, and the
  // next press tries again under a new key.
  const close = () => setOpen(false)
  const open = () => {
    // The count is the key of the dialog: going from 0 to 1 mounts it for the first time, going
    // from 1 to 2 discards the old one with all its state and mounts a fresh one.
    setOpening(opening + 1)
    setOpen(true)
  }
  return (
    <SettingsCardRow
      label={t('settings.themeImport.label')}
      description={t('settings.themeImport.description')}
      settingsItem="appearance.import-theme"
    >
      <Button variant="outline" size="sm" onClick={open}>
        <Icon name="add" />
        {t('settings.themeImport.action')}
      </Button>
      {opening > 0 && (
        <LateDialog key={opening} load={loadDialog} props={{ open: isOpen, onClose: close }} isOpen={isOpen} onFailure={close} />
      )}
    </SettingsCardRow>
  )
}
