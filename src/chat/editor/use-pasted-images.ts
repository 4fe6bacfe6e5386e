import { useState } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { addAttachedFile } from '../../sessions/attachments/add-attached-file'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { toast } from '../../ui/toast'
import type { EditorSelection } from './editor-types'
import { attachmentReferenceText, clipboardFiles, combinePastedText, fileWithName, fitInsertion, uniqueAttachmentNames } from './paste-text'

export type PastedImageAttachments = ReturnType<typeof createPastedImages>

/** By comment: its field may go while it is written, and come back in another view, or when giving it up is undone. */
const ofComments = new Map<string, PastedImageAttachments>()
const mostComments = 20

/** Images pasted into a comment are cited at once, and attached when the comment is saved with them still in it. */
export function usePastedImageAttachments(commentId?: string): PastedImageAttachments {
  const [images] = useState(() => {
    const known = (commentId && ofComments.get(commentId)) || createPastedImages()
    if (commentId) remember(commentId, known)
    return known
  })
  return images
}

/** The oldest go: images are large, and many comments are given up for good. */
function remember(commentId: string, images: PastedImageAttachments): void {
  ofComments.delete(commentId)
  ofComments.set(commentId, images)
  if (ofComments.size > mostComments) ofComments.delete(ofComments.keys().next().value ?? commentId)
}

export function createPastedImages() {
  const images = new Map<string, File>()
  /** Changed in place: an editor that holds it always sees the present names. */
  const pendingFilenames = new Set<string>()

  function discardPastedImages(): void {
    images.clear()
    pendingFilenames.clear()
  }

  return {
    pendingFilenames: pendingFilenames as ReadonlySet<string>,
    discardPastedImages,

    /** The edit that takes the place of the paste; null when there is no image in it. */
    takePastedImages(data: DataTransfer, text: string, { start, end }: EditorSelection) {
      const files = clipboardFiles(data).filter(({ type }) => type.startsWith('image/'))
      if (files.length === 0) return null
      const attached = useComposerInputStore.getState().attachedFiles.map(({ filename }) => filename)
      const names = uniqueAttachmentNames(files, [...attached, ...pendingFilenames])
      names.forEach((name, index) => {
        images.set(name, fileWithName(files[index]!, name))
        pendingFilenames.add(name)
      })
      const cited = combinePastedText(data.getData('text/plain'), attachmentReferenceText(names))
      return { from: start, to: end, insertion: fitInsertion(cited, text.slice(0, start), text.slice(end)) }
    },

    async attachCitedImages(text: string): Promise<void> {
      const cited = [...images.values()].filter(({ name }) => text.includes(attachmentReferenceText([name])))
      discardPastedImages()
      for (const image of cited) {
        if (!(await addAttachedFile(image))) toast.error(translateNow('chat.chatInput.toast.clipboardAttachFailed'))
      }
    },
  }
}
