import { useState } from 'react'
import { translateNow } from '../../i18n/translate-now'
import { changeRecords, readRecords } from '../../runtime/draft-database'
import { attachFiles } from '../../sessions/attachments/add-attached-file'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { getOpenCommentText, isCommentOpen, openCommentsKey, useOpenCommentsStore } from '../../sessions/drafts/open-comments-store'
import { registerCommentField } from '../../sessions/drafts/save-open-comments'
import { toast } from '../../ui/toast'
import type { EditorSelection } from './editor-types'
import { attachmentReferenceText, clipboardFiles, combinePastedText, fileWithName, fitInsertion, uniqueAttachmentNames } from './paste-text'

export type PastedImageAttachments = ReturnType<typeof createPastedImages>

/** By comment: its field may go while it is written, and come back in another view, or when giving it up is undone. */
const ofComments = new Map<string, PastedImageAttachments>()
const mostClosedComments = 20

/** Images pasted into a comment are cited at once, and attached when the comment is saved with them still in it. */
export function usePastedImageAttachments(commentId?: string): PastedImageAttachments {
  const [images] = useState(() => (commentId ? imagesOf(commentId) : createPastedImages()))
  return images
}

function imagesOf(commentId: string): PastedImageAttachments {
  const images = ofComments.get(commentId) ?? createPastedImages(commentId)
  ofComments.delete(commentId)
  ofComments.set(commentId, images)
  // The oldest go: images are large, and many comments are given up for good.
  const closed = [...ofComments.keys()].filter((id) => id !== commentId && !isCommentOpen(id))
  for (const id of closed.slice(0, -mostClosedComments)) ofComments.delete(id)
  return images
}

/** `commentId`: of a comment that outlives the page. So do its images. */
export function createPastedImages(commentId?: string) {
  const images = new Map<string, File>()
  /** Changed in place: an editor that holds it always sees the present names. */
  const pendingFilenames = new Set<string>()

  function add(file: File): void {
    images.set(file.name, file)
    pendingFilenames.add(file.name)
  }

  function discardPastedImages(): void {
    if (commentId && images.size > 0) void changeRecords(storedOwner, [], [...images.keys()].map((name) => storedId(commentId, name)))
    images.clear()
    pendingFilenames.clear()
  }

  return {
    pendingFilenames: pendingFilenames as ReadonlySet<string>,
    add,
    discardPastedImages,

    /** The edit that takes the place of the paste; null when there is no image in it. */
    takePastedImages(data: DataTransfer, text: string, { start, end }: EditorSelection) {
      const files = clipboardFiles(data).filter(({ type }) => type.startsWith('image/'))
      if (files.length === 0) return null
      const attached = useComposerInputStore.getState().attachedFiles.map(({ filename }) => filename)
      const names = uniqueAttachmentNames(files, [...attached, ...pendingFilenames])
      const named = files.map((file, index) => fileWithName(file, names[index]!))
      named.forEach(add)
      if (commentId) void changeRecords(storedOwner, named.map((file): StoredImage => ({ id: storedId(commentId, file.name), commentId, file })))
      const cited = combinePastedText(data.getData('text/plain'), attachmentReferenceText(names))
      return { from: start, to: end, insertion: fitInsertion(cited, text.slice(0, start), text.slice(end)) }
    },

    /** The images are in the composer at once: its message may leave right after. */
    async attachCitedImages(text: string): Promise<void> {
      const cited = [...images.values()].filter(({ name }) => text.includes(attachmentReferenceText([name])))
      discardPastedImages()
      if (cited.length === 0) return
      const outcomes = await attachFiles(cited)
      if (outcomes.includes('refused')) toast.error(translateNow('chat.chatInput.toast.clipboardAttachFailed'))
    },
  }
}

// ---- those of comments that are still being written are there again after a reload

type StoredImage = { id: string; commentId: string; file: File }

const storedOwner = 'comment-images'
const storedId = (commentId: string, name: string) => `${commentId}/${name}`

async function loadStoredImages(): Promise<void> {
  const stored = await readRecords<StoredImage>(storedOwner)
  const givenUp = stored.filter(({ commentId }) => !isCommentOpen(commentId))
  if (givenUp.length > 0) void changeRecords(storedOwner, [], givenUp.map(({ id }) => id))
  for (const { commentId, file } of stored) if (isCommentOpen(commentId)) imagesOf(commentId).add(file)
}

void loadStoredImages()

/** A message takes along what stands in open fields, whether or not they are drawn. */
registerCommentField((target) => {
  for (const { id } of useOpenCommentsStore.getState().comments[openCommentsKey(target)] ?? []) {
    void ofComments.get(id)?.attachCitedImages(getOpenCommentText(id))
  }
})
