/*
 * Builds the notices for files that were not attached, one function for each reason. Those that
 * name files share listNames, which keeps the title short however many were refused.
 */
import { formatFileSize } from '../../i18n/file-size'
import { formatList } from '../../i18n/format-list'
import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'

// Why files were not attached. One notice for all, however many they are.

const namesShown = 3

/**
 * Here the limit is a number of files and goes into the text as it is, unlike in tellTooLarge,
 * where it is a size and is formatted first. This one warns, the other two report an error.
 */
export function tellSurplus(count: number, total: number, limit: number): void {
  toast.warning(translateNow('chat.fileAttachment.toast.tooMany', { count, total }), {
    description: translateNow('chat.fileAttachment.toast.tooManyHint', { limit }),
  })
}

export function tellTooLarge(names: readonly string[], limit: number): void {
  toast.error(translateNow('chat.fileAttachment.toast.attachFailedNamed', { names: listNames(names) }), {
    description: translateNow('chat.fileAttachment.toast.tooLargeHint', { limit: formatFileSize(limit) }),
  })
}

export function tellRefused(names: readonly string[]): void {
  toast.error(translateNow('chat.fileAttachment.toast.attachFailedNamed', { names: listNames(names) }), {
    description: translateNow('chat.fileAttachment.toast.refusedHint'),
  })
}

function listNames(names: readonly string[]): string {
  const shown = formatList(names.slice(0, namesShown))
  // Five names show three and a count of 2. With three or fewer the count is 0 or negative, and
  // the list stands alone.
  const count = names.length - namesShown
  return count > 0 ? translateNow('chat.fileAttachment.namesAndMore', { names: shown, count }) : shown
}
