import type { ComposerEditorChange } from '../../../kit/editor/editor-types'
import { fileWithName, uniqueAttachmentNames } from '../../../kit/editor/paste-text'
import { findAttachmentReferences } from '../../../lib/prompt/mentions'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { type DraftIdentity, draftKey, identityOfDraftKey } from '../../../sessions/drafts/composer-drafts'
import { newAttachmentId, selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { changeComposerText, getComposerText } from '../content/composer-texts'
import { restoreAttachments } from '../content/stored-attachments'
import type { PasteTarget } from './paste'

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

/** What the message had from which something was copied last. */
let copied: Removal | null = null
for (const type of ['copy', 'cut'])
  globalThis.document?.addEventListener(
    type,
    ({ target }) => {
      const key = target instanceof Element && target.closest<HTMLElement>('[data-writes-to]')?.dataset.writesTo
      copied = key ? { key, files: useComposerInputStore.getState().attachments.get(key) ?? [] } : null
    },
    { capture: true },
  )

/** Words from another message come with the files that they cite, under names that are free here. */
export function pasteCopiedWords(event: Event, text: string, { identity, editor }: Pick<PasteTarget, 'identity' | 'editor'>): void {
  if (!copied || copied.key === draftKey(identity) || identityOfDraftKey(copied.key).runtimeKey !== identity.runtimeKey) return
  const files = copied.files.filter((file) => isCited(text, file))
  if (files.length === 0) return
  const attached = selectAttachedFiles(useComposerInputStore.getState(), identity).map(({ filename }) => filename)
  const names = uniqueAttachmentNames(
    files.map(({ filename: name, mimeType }) => ({ name, type: mimeType })),
    [...attached, ...namesOfRemoved(identity)],
  )
  restoreAttachments(
    files.map((file, index) => {
      const filename = names[index]!
      return { ...file, id: newAttachmentId(), filename, file: fileWithName(file.file, filename) }
    }),
    identity,
  )
  const newNames = new Map(files.map(({ filename }, index) => [filename, names[index]!]))
  const cite = (_citation: string, name: string) => `[${newNames.get(name) ?? name}]`
  event.preventDefault()
  editor.insertText(text.replace(/\[([^[\]]+)\]/g, cite), { asPaste: true })
}
