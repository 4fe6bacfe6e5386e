import { create } from 'zustand'
import type { Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { AttachTarget } from '../../shell/chat/attachables'
import { pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { ExtensionFrame } from '../frames/extension-frame'
import { attachItem } from '../services/composer'

/** The extension that offers something for a message, and which message that is. */
const usePicker = create<{ picker: { guest: Guest; target: AttachTarget } | null }>()(() => ({ picker: null }))

const close = () => usePicker.setState({ picker: null })
registerRuntimeReset('guests', close)

export function openAttachDialog(guest: Guest, target: AttachTarget): void {
  if (guest.attach?.mode === 'dialog') usePicker.setState({ picker: { guest, target } })
  else useUIStore.getState().showContextSurface(target.directory, pluginSurfaceMode(guest.id))
}

export function AttachDialog() {
  const { t } = useI18n()
  const picker = usePicker((state) => state.picker)
  if (!picker) return null
  const { guest, target } = picker
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent className="h-[70vh] max-w-3xl gap-3">
        <DialogHeader>
          <DialogTitle>{guest.name}</DialogTitle>
          <DialogDescription>{t('contextPanel.plugin.attachDialog.description')}</DialogDescription>
        </DialogHeader>
        <div className="min-h-0 grow">
          <ExtensionFrame
            guestId={guest.id}
            surface="dialog"
            directory={target.directory || null}
            sessionId={target.sessionKey === 'draft' ? null : target.sessionKey}
            onDismiss={close}
            onAttach={(item) => {
              attachItem(target, guest.id, item)
              close()
            }}
          />
        </div>
      </DialogContent>
    </Dialog>
  )
}
