import { formatFileSize } from '../../i18n/file-size'
import { formatList } from '../../i18n/format-list'
import { translateNow } from '../../i18n/translate-now'
import { attachFiles } from '../../sessions/attachments/add-attached-file'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { toast } from '../../ui/toast'

const mostFiles = 50
/** Files travel as text, a third larger than they are, and the server takes no request above 32 MB. */
const mostBytes = 23 * 1024 * 1024
const namesShown = 3

/** The files that still fit into the message. Says what was left out, and why. */
export function admitFiles(identity: DraftIdentity, files: readonly File[]): File[] {
  const attached = selectAttachedFiles(useComposerInputStore.getState(), identity)
  const ownBytes = ({ dataUrl, isConverting, size }: AttachedFile) => (isConverting || dataUrl.startsWith('data:') ? size : 0)
  let freeBytes = mostBytes - attached.reduce((sum, file) => sum + ownBytes(file), 0)
  const admitted: File[] = []
  const tooLarge: string[] = []
  let surplus = 0
  for (const file of files) {
    if (attached.length + admitted.length >= mostFiles) surplus += 1
    else if (file.size > freeBytes) tooLarge.push(file.name)
    else {
      admitted.push(file)
      freeBytes -= file.size
    }
  }
  if (surplus > 0) {
    toast.warning(translateNow('chat.fileAttachment.toast.tooMany', { count: surplus, total: files.length }), {
      description: translateNow('chat.fileAttachment.toast.tooManyHint', { limit: mostFiles }),
    })
  }
  if (tooLarge.length > 0) {
    toast.error(translateNow('chat.fileAttachment.toast.attachFailedNamed', { names: listNames(tooLarge) }), {
      description: translateNow('chat.fileAttachment.toast.tooLargeHint', { limit: formatFileSize(mostBytes) }),
    })
  }
  return admitted
}

/** One notice for all, however many they are. */
export function reportRefusedFiles(names: readonly string[]): void {
  if (names.length === 0) return
  toast.error(translateNow('chat.fileAttachment.toast.attachFailedNamed', { names: listNames(names) }), {
    description: translateNow('chat.fileAttachment.toast.refusedHint'),
  })
}

export async function attachPickedFiles(identity: DraftIdentity, files: Iterable<File>): Promise<void> {
  const admitted = admitFiles(identity, [...files])
  const outcomes = await attachFiles(identity, admitted)
  reportRefusedFiles(admitted.filter((_file, index) => outcomes[index] === 'refused').map(({ name }) => name))
}

function listNames(names: readonly string[]): string {
  const shown = formatList(names.slice(0, namesShown))
  const count = names.length - namesShown
  return count > 0 ? translateNow('chat.fileAttachment.namesAndMore', { names: shown, count }) : shown
}
