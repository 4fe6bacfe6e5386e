import { finishChips } from '../../sessions/attachments/add-attached-file'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { lateModule, loadAnyway } from '../../ui/late-module'

const mostFiles = 50
/** Files travel as text, a third larger than they are, and the server takes no request above 32 MB. */
const mostBytes = 23 * 1024 * 1024

const lateNotices = lateModule(() => import('./refused-files'))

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
  if (surplus > 0) void loadAnyway(lateNotices).then(({ tellSurplus }) => tellSurplus(surplus, files.length, mostFiles))
  if (tooLarge.length > 0) void loadAnyway(lateNotices).then(({ tellTooLarge }) => tellTooLarge(tooLarge, mostBytes))
  return admitted
}

export function reportRefusedFiles(names: readonly string[]): void {
  if (names.length > 0) void loadAnyway(lateNotices).then(({ tellRefused }) => tellRefused(names))
}

/** Goes on with the chips that have come back into a draft, and says which of them can't be attached. */
export async function finishRestoredFiles(files: readonly AttachedFile[]): Promise<void> {
  const chips = files.filter(({ isConverting }) => isConverting)
  const outcomes = await finishChips(chips)
  reportRefusedFiles(chips.filter((_chip, index) => outcomes[index] === 'refused').map(({ filename }) => filename))
}
