import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { findChatInput } from '../../sessions/chat-scope'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { PaletteBody } from './palette-body'

/** What was chosen, such as a terminal, may have the focus by then. */
const findLastFocus = () => document.activeElement === document.body && (isFingerAtWork() || findChatInput() || true)

/** Everything that can be done or opened, by its name. */
export function CommandPalette() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isCommandPaletteOpen)
  const setOpen = useUIStore((state) => state.setCommandPaletteOpen)
  const session = useSessionUiStore((state) => state.currentSessionId)
  // Opened again while it still fades, it begins empty all the same.
  const [seen, setSeen] = useState({ isOpen, openings: 0, session })
  if (isOpen !== seen.isOpen) {
    setSeen({ isOpen, openings: seen.openings + Number(isOpen), session: isOpen ? session : seen.session })
  }
  return (
    <Dialog open={isOpen} onOpenChange={(open) => setOpen(open)}>
      <DialogContent
        showCloseButton={false}
        // Whoever chooses another chat writes there.
        finalFocus={session === seen.session ? undefined : findLastFocus}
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
