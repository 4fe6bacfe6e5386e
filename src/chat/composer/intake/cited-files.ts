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
  const places = findAttachmentReferences(text, [filename])
  const without = places.reduceRight((left, { start, end }) => left.slice(0, start) + left.slice(end).replace(/^ /, ''), text)
  if (places.length > 0) changeComposerText(identity, { text: without })
}

/** After each edit of the user. */
export function followCitations(identity: DraftIdentity, before: string, text: string): void {
  const isNew = (file: AttachedFile) => isCited(text, file) && !isCited(before, file)
  const isBack = ({ key, files }: Removal) => key === draftKey(identity) && files.some(isNew)
  const back = removals.filter(isBack)
  if (back.length > 0) {
    removals = removals.filter((removal) => !back.includes(removal))
    // An earlier prompt that was shown twice has left its files twice.
    const files = new Map(back.flatMap((removal) => removal.files.map((file) => [file.filename, file])))
    restoreAttachments([...files.values()], identity)
  }
  // A bracket that is typed behind a citation makes it look like the label of a link.
  for (const file of selectAttachedFiles(useComposerInputStore.getState(), identity))
    if (isCited(before, file) && !text.includes(`[${file.filename}]`)) removeFile(identity, file)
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

/** Words of a message come with the files that they cite, under names that are free here. False for all other words. */
export function pasteCopiedWords(event: Event, text: string, { identity, editor }: Pick<PasteTarget, 'identity' | 'editor'>): boolean {
  if (!copied || identityOfDraftKey(copied.key).runtimeKey !== identity.runtimeKey) return false
  const { key, files } = copied
  const cited = files.filter((file) => isCited(text, file))
  const attached = selectAttachedFiles(useComposerInputStore.getState(), identity).map(({ filename }) => filename)
  const taken = [...attached, ...namesOfRemoved(identity)]
  const missing = cited.filter(({ filename }) => key !== draftKey(identity) || !taken.includes(filename))
  // The editor pastes what is only moved within its message.
  if (missing.length === 0) return cited.length > 0
  const names = uniqueAttachmentNames(
    missing.map(({ filename: name, mimeType }) => ({ name, type: mimeType })),
    taken,
  )
  const copies = missing.flatMap((file, index) => {
    const filename = names[index]!
    const renamed = { ...file, id: newAttachmentId(), filename, file: fileWithName(file.file, filename) }
    if (!file.sourceDocumentId) return renamed
    const sourceDocumentId = newAttachmentId()
    const others = files.filter((other) => other !== file && other.sourceDocumentId === file.sourceDocumentId)
    return [renamed, ...others.map((other) => ({ ...other, id: newAttachmentId() }))].map((part) => ({ ...part, sourceDocumentId }))
  })
  restoreAttachments(copies, identity)
  const newNames = new Map(missing.map(({ filename }, index) => [filename, names[index]!]))
  const cite = (_citation: string, name: string) => `[${newNames.get(name) ?? name}]`
  event.preventDefault()
  editor.insertText(text.replace(/\[([^[\]]+)\]/g, cite), { asPaste: true })
  return true
}
