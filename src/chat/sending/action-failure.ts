import type { TranslationKey } from '../../i18n/translate'
import { translateNow } from '../../i18n/translate-now'
import { describeFailure } from '../../sessions/describe-failure'
import { toast, type ToastOptions } from '../../ui/toast'

/** Where a message is back, when the window shows another chat by now. `isUnlisted`: no list of sessions leads there. */
export type ReturnPlace = { name: string; open(): void; isUnlisted?: boolean }

/** Tells of a failure that is not about a message: what failed, and below it why. */
export function showActionFailure(key: TranslationKey, error: unknown, place?: ReturnPlace): void {
  toast.error(translateNow(key), withPlace(describeFailure(error), place))
}

export function withPlace(detail: string | undefined, place: ReturnPlace | undefined): ToastOptions {
  if (!place) return { description: detail }
  const action = { label: translateNow('common.open'), onClick: place.open }
  const description = [place.name, detail].filter(Boolean).join(' ')
  // Whoever was away when a long wait failed would never find the words again.
  return { description, action, ...(place.isUnlisted && { duration: Infinity }) }
}
