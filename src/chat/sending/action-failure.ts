import type { TranslationKey } from '../../i18n/translate'
import { translateNow } from '../../i18n/translate-now'
import { createMessageId } from '../../lib/message-id'
import { describeFailure } from '../../sessions/describe-failure'
import { toast, type ToastId, type ToastOptions } from '../../ui/toast'

/** Where a message is back, when the window shows another chat by now. */
export type ReturnPlace = {
  name: string
  open(): void
  /** Where no list of sessions leads there. Answers how to stop that. */
  whenSeen?(then: () => void): () => void
}

/** Tells of a failure that is not about a message: what failed, and below it why. */
export function showActionFailure(key: TranslationKey, error: unknown, place?: ReturnPlace): void {
  toast.error(translateNow(key), withPlace(describeFailure(error), place))
}

export function withPlace(
  detail: string | undefined,
  place: ReturnPlace | undefined,
  id: ToastId = createMessageId('notice'),
): ToastOptions {
  if (!place) return { id, description: detail }
  const action = { label: translateNow('common.open'), onClick: place.open }
  const description = [place.name, detail].filter(Boolean).join(' ')
  if (!place.whenSeen) return { id, description, action }
  // Whoever was away when a long wait failed would never find the words again.
  return { id, description, action, duration: Infinity, onDismiss: place.whenSeen(() => toast.dismiss(id)) }
}
