import { useState } from 'react'
import { changeRecords, readRecords } from '../../runtime/draft-database'
import { getOpenCommentText, isCommentOpen } from '../../sessions/drafts/open-comments-store'
import { registerCommentField } from '../../sessions/drafts/save-open-comments'
import { createPastedImages, type PastedImageAttachments } from './pasted-images'

/** By comment: its field may go while it is written, and come back in another view, or when giving it up is undone. */
const ofComments = new Map<string, PastedImageAttachments>()
const mostClosedComments = 20

export function usePastedImageAttachments(commentId?: string): PastedImageAttachments {
  const [images] = useState(() => (commentId ? imagesOf(commentId) : createPastedImages()))
  return images
}

function imagesOf(commentId: string): PastedImageAttachments {
  const images = ofComments.get(commentId) ?? createPastedImages(createKeeper(commentId))
  ofComments.delete(commentId)
  ofComments.set(commentId, images)
  // The oldest go: images are large, and many comments are given up for good.
  const closed = [...ofComments.keys()].filter((id) => id !== commentId && !isCommentOpen(id))
  for (const id of closed.slice(0, -mostClosedComments)) ofComments.delete(id)
  return images
}

// ---- those of comments that are still being written are there again after a reload

type StoredImage = { id: string; commentId: string; file: File }

const storedOwner = 'comment-images'
const storedId = (commentId: string, name: string) => `${commentId}/${name}`

function createKeeper(commentId: string): Parameters<typeof createPastedImages>[0] {
  return {
    keep: (files) =>
      void changeRecords(
        storedOwner,
        files.map((file): StoredImage => ({ id: storedId(commentId, file.name), commentId, file })),
      ),
    drop: (names) =>
      void changeRecords(
        storedOwner,
        [],
        names.map((name) => storedId(commentId, name)),
      ),
  }
}

async function loadStoredImages(): Promise<void> {
  const stored = await readRecords<StoredImage>(storedOwner)
  const givenUp = stored.filter(({ commentId }) => !isCommentOpen(commentId))
  if (givenUp.length > 0)
    void changeRecords(
      storedOwner,
      [],
      givenUp.map(({ id }) => id),
    )
  for (const { commentId, file } of stored) if (isCommentOpen(commentId)) imagesOf(commentId).add(file)
}

void loadStoredImages()

registerCommentField(({ identity }, comments) => {
  for (const { id } of comments) void ofComments.get(id)?.attachCitedImages(identity, getOpenCommentText(id))
})
