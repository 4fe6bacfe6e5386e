/*
 * Lets the user choose something from an extension for a message, and shows an attached item
 * again. `openAttachDialog` and `reopenItem` both go by the extension's attach mode: for "dialog"
 * they fill a store with room for one picker, which `AttachDialog` renders; otherwise they show
 * the extension's context surface. Dismissing, attaching and a runtime reset all empty that store.
 */
import { create } from 'zustand'
import type { Guest } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { AttachTarget } from '../../shell/chat/attachables'
import { pluginSurfaceMode } from '../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../shell/ui-store'
import type { GuestItem } from '../../sync/comment-draft-storage'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { ExtensionFrame } from '../frames/extension-frame'
import type { ExtensionItem } from '../frames/frame-messages'
import { attachItem } from '../services/composer'
import { handItem } from '../state/handed-items'

/** The extension that offers something for a message, and which message that is. */
const usePicker = create<{ picker: { guest: Guest; target: AttachTarget; item?: ExtensionItem } | null }>()(() => ({ picker: null }))

const close = () => usePicker.setState({ picker: null })
// An open picker holds a directory and a session key, which must not outlast the runtime they came
// from.
registerRuntimeReset('caches', close)

export function openAttachDialog(guest: Guest, target: AttachTarget): void {
  if (guest.attach?.mode === 'dialog') usePicker.setState({ picker: { guest, target } })
  else useUIStore.getState().showContextSurface(target.directory, pluginSurfaceMode(guest.id))
}

/** Shows an attached item again where it was chosen. */
export function reopenItem(
  guest: Guest,
  { isPull, text, ...reference }: GuestItem,
  { sessionId, directory }: { sessionId: string | null; directory: string },
): void {
  const { id, title, url, author, branches, data } = reference
  // Turns the stored form back into the one pages know: empty text becomes undefined, and `isPull`
  // becomes the kind, "issue" unless it is set.
  const item: ExtensionItem = { id, title, url, text: text || undefined, kind: isPull ? 'pull' : 'issue', author, branches, data }
  if (guest.attach?.mode === 'dialog')
    return usePicker.setState({ picker: { guest, target: { directory, sessionKey: sessionId ?? 'draft' }, item } })
  // Handed over before the surface is shown, as the page could otherwise open without its item.
  handItem(guest.id, directory, item)
  useUIStore.getState().showContextSurface(directory, pluginSurfaceMode(guest.id))
}

export function AttachDialog() {
  const { t } = useI18n()
  const picker = usePicker((state) => state.picker)
  // With no picker the frame is not rendered at all, so closing ends the page. A session key of
  // "draft" is turned back into null below.
  if (!picker) return null
  const { guest, target, item } = picker
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent className="h-[70vh] max-w-3xl gap-3">
        <DialogHeader>
          <DialogTitle>
            <bdi>{guest.name}</bdi>
          </DialogTitle>
          <DialogDescription>{t('contextPanel.plugin.attachDialog.description')}</DialogDescription>
        </DialogHeader>
        <div className="min-h-0 grow">
          <ExtensionFrame
            guestId={guest.id}
            surface="dialog"
            item={item}
            directory={target.directory || null}
            sessionId={target.sessionKey === 'draft' ? null : target.sessionKey}
            onDismiss={close}
            onAttach={(item) => {
              // This `item` is the one just chosen in the page, not the outer one that was
              // reopened.
              attachItem(target, guest.id, item)
              close()
            }}
          />
        </div>
      </DialogContent>
    </Dialog>
  )
}
