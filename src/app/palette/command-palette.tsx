import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { PaletteBody } from './palette-body'

/** Everything that can be done or opened, by its name. */
export function CommandPalette() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isCommandPaletteOpen)
  const setOpen = useUIStore((state) => state.setCommandPaletteOpen)
  // Opened again while it still fades, it begins empty all the same.
  const [seen, setSeen] = useState({ isOpen, openings: 0 })
  if (isOpen !== seen.isOpen) setSeen({ isOpen, openings: seen.openings + Number(isOpen) })
  return (
    <Dialog open={isOpen} onOpenChange={(open) => setOpen(open)}>
      <DialogContent
        showCloseButton={false}
        // What lies behind tells where one is; it stays readable.
        backdropProps={{ className: 'bg-overlay/20 dark:bg-overlay/50' }}
        layerClassName="items-start p-3 pt-[min(12vh,7rem)]"
        className="max-h-full max-w-160 gap-0 overflow-hidden p-0"
      >
        <DialogTitle className="sr-only">{t('commandPalette.title')}</DialogTitle>
        <PaletteBody key={seen.openings} />
      </DialogContent>
    </Dialog>
  )
}
