import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { type DraftIdentity, draftKey } from '../../../sessions/drafts/composer-drafts'
import { newAttachmentId, selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { finishRestoredFiles } from '../../attachments/attach-files'
import { getComposerText, subscribeComposerTexts } from './composer-texts'

// The files of an earlier prompt that is only being looked at. They come and go with it: no later page and no other window sees
// them, and they never stay behind for another message.

const mark = 'recalled-'

/** Also of one that was changed. */
export const isOfEarlierPrompt = ({ id }: AttachedFile) => id.includes(mark)

export const isRecalledFile = ({ id }: AttachedFile) => id.startsWith(mark)

export const toRecalledFile = (file: Omit<AttachedFile, 'id'>): AttachedFile => ({ ...file, id: mark + newAttachmentId() })

export const toOwnFile = (file: AttachedFile) => (isRecalledFile(file) ? { ...file, id: newAttachmentId() } : file)

/** By draft key. */
const followed = new Set<string>()

/** Once the words of the prompt are changed, its files are the user's own; when something else takes its place, they go. */
export function followRecalledFiles(identity: DraftIdentity): void {
  const key = draftKey(identity)
  if (followed.has(key) || settleRecalledFiles(identity)) return
  followed.add(key)
  const stop = subscribeComposerTexts(() => {
    if (!settleRecalledFiles(identity)) return
    stop()
    followed.delete(key)
  })
}

/** False while the prompt shows as it was sent. */
function settleRecalledFiles(identity: DraftIdentity): boolean {
  const { text, recall } = getComposerText(identity)
  if (text === recall?.shown) return false
  replaceRecalledFiles(identity, (file) => (recall ? [{ ...file, id: `own-${file.id}` }] : []))
  // What was still on its way went to a chip that is gone.
  void finishRestoredFiles(selectAttachedFiles(useComposerInputStore.getState(), identity))
  return true
}

export const dropRecalledFiles = (identity: DraftIdentity) => replaceRecalledFiles(identity, () => [])

function replaceRecalledFiles(identity: DraftIdentity, replace: (file: AttachedFile) => AttachedFile[]): void {
  const input = useComposerInputStore.getState()
  for (const file of selectAttachedFiles(input, identity).filter(isRecalledFile)) input.replaceAttachedFile(file.id, replace(file))
}
