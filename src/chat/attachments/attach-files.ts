import { translateNow } from '../../i18n/translate-now'
import { formatFileSize } from '../../lib/file-size'
import { addAttachedFile } from '../../sessions/attachments/add-attached-file'
import { getAttachmentGeneration, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { toast } from '../../ui/toast'

const mostFiles = 50
/** Files travel as text, a third larger than they are, and the server takes no request above 32 MB. */
const mostBytes = 23 * 1024 * 1024
const namesShown = 3

/** The files that still fit into the message. Says what was left out, and why. */
export function admitFiles(files: readonly File[]): File[] {
  const { attachedFiles } = useComposerInputStore.getState()
  let freeBytes = mostBytes - attachedFiles.reduce((sum, { dataUrl, size }) => sum + (dataUrl.startsWith('data:') ? size : 0), 0)
  const admitted: File[] = []
  const tooLarge: string[] = []
  let surplus = 0
  for (const file of files) {
    if (attachedFiles.length + admitted.length >= mostFiles) surplus += 1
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

/** Attaches files one after another, for as long as the user stays with the same message. */
export async function attachPickedFiles(files: Iterable<File>): Promise<void> {
  const generation = getAttachmentGeneration()
  const refused: string[] = []
  for (const file of admitFiles([...files])) {
    const isAttached = await addAttachedFile(file)
    if (generation !== getAttachmentGeneration()) break
    if (!isAttached) refused.push(file.name)
  }
  reportRefusedFiles(refused)
}

function listNames(names: readonly string[]): string {
  const shown = names.slice(0, namesShown).join(', ')
  const count = names.length - namesShown
  return count > 0 ? translateNow('chat.fileAttachment.namesAndMore', { names: shown, count }) : shown
}
