import type { ComposerEditorChange } from '../../../kit/editor/editor-types'
import { findAttachmentReferences } from '../../../lib/prompt/mentions'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { type DraftIdentity, draftKey } from '../../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { changeComposerText, getComposerText } from '../content/composer-texts'
import { restoreAttachments } from '../content/stored-attachments'

// A file and its citation in the text go together, whichever of them the user deletes. Undo brings both back.

/** `files`: all that was made of one document. */
type Removal = { key: string; files: readonly AttachedFile[] }

/** Files may be large. */
const mostRemovals = 50
let removals: readonly Removal[] = []

const isCited = (text: string, { filename }: AttachedFile) => findAttachmentReferences(text, [filename]).length > 0

/** No other file may have them: it would stand for the removed one when that is cited again. */
export function namesOfRemoved(identity: DraftIdentity): string[] {
  return removals.flatMap(({ key, files }) => (key === draftKey(identity) ? files.map(({ filename }) => filename) : []))
}

export function removeFile(identity: DraftIdentity, { id }: AttachedFile): void {
  const files = selectAttachedFiles(useComposerInputStore.getState(), identity)
  useComposerInputStore.getState().removeAttachedFile(id)
  const kept = selectAttachedFiles(useComposerInputStore.getState(), identity)
  const gone = files.filter((file) => !kept.includes(file))
  removals = [...removals, { key: draftKey(identity), files: gone }].slice(-mostRemovals)
  for (const { filename } of gone) removeCitation(identity, filename)
}

export function removeCitation(identity: DraftIdentity, filename: string): void {
  const { text } = getComposerText(identity)
  const [place] = findAttachmentReferences(text, [filename])
  if (place) changeComposerText(identity, { text: text.slice(0, place.start) + text.slice(place.end).replace(/^ /, '') })
}

/**
 * After each edit of the user. New words over old ones leave the files, which stand above them, as does a citation that goes letter by
 * letter where it is no chip.
 */
export function followCitations(identity: DraftIdentity, before: string, { value: text, insertedText }: ComposerEditorChange): void {
  const isNew = (file: AttachedFile) => isCited(text, file) && !isCited(before, file)
  const isBack = ({ key, files }: Removal) => key === draftKey(identity) && files.some(isNew)
  const back = removals.filter(isBack)
  if (back.length > 0) {
    removals = removals.filter((removal) => !back.includes(removal))
    restoreAttachments(
      back.flatMap(({ files }) => files),
      identity,
    )
  }
  if (insertedText) return
  for (const file of selectAttachedFiles(useComposerInputStore.getState(), identity))
    if (isCited(before, file) && !text.includes(file.filename)) removeFile(identity, file)
}
