import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { toast } from '../../ui/toast'

/** Says what has become of a comment, and lets the user have it back. */
export function offerUndo(text: 'inlineComment.toast.discarded' | 'inlineComment.toast.removed', undo: () => void): void {
  const runtime = captureRuntime()
  const label = translateNow('inlineComment.actions.undo')
  toast.info(translateNow(text), { action: { label, onClick: () => runtime.isCurrent() && undo() } })
}
