import { fileWithName, uniqueAttachmentNames } from '../../../kit/editor/paste-text'
import { isAbsolutePath, normalizePath, resolvePath } from '../../../lib/paths'
import { findAttachmentReferences, isCited } from '../../../lib/prompt/mentions'
import type { AttachedFile } from '../../../sessions/attachments/attached-file'
import { type DraftIdentity, draftKey, identityOfDraftKey } from '../../../sessions/drafts/composer-drafts'
import { newAttachmentId, selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { changeComposerText, getComposerText, writtenText } from '../content/composer-texts'
import { isOfEarlierPrompt, toOwnFile } from '../content/recalled-files'
import { restoreAttachments } from '../content/stored-attachments'
import { findChosenFiles, isInCheckout, renameFile } from './chosen-files'
import type { PasteTarget } from './paste'

// A file and its citation in the text go together, whichever of them the user deletes. Undo brings both back.

/**
 * `files`: all that was made of one document; or of a whole message that has gone, which come back with the same `text` only. `row`: all
 * that the message had until then.
 */
type Removal = { key: string; files: readonly AttachedFile[]; row: readonly AttachedFile[]; text?: string }

/** Files may be large. */
const mostRemovals = 10
let removals: readonly Removal[] = []

const filesRemovedFrom = (identity: DraftIdentity) =>
  removals.flatMap(({ key, files, text }) => (key === draftKey(identity) && text === undefined ? files : []))

const filesKnownTo = (identity: DraftIdentity) => [
  ...selectAttachedFiles(useComposerInputStore.getState(), identity),
  ...filesRemovedFrom(identity),
]

/** No other file may have them: it would stand for the removed one when that is cited again. */
export const namesOfRemoved = (identity: DraftIdentity) => filesRemovedFrom(identity).map(({ filename }) => filename)

/** The files of an earlier prompt are the user's own when they come back. */
function remember({ files, ...removal }: Removal): void {
  removals = [...removals, { ...removal, files: files.map(toOwnFile) }].slice(-mostRemovals)
}

/** Before the message leaves its field: undo brings the words back. */
function rememberMessage(identity: DraftIdentity): void {
  const { text } = getComposerText(identity)
  const files = selectAttachedFiles(useComposerInputStore.getState(), identity)
  if (files.some((file) => isCited(text, file.filename))) remember({ key: draftKey(identity), files, row: files, text })
}

/** Undo, or an emptied field, ends the look at an earlier prompt. Before its text goes. */
export function leaveEarlierPrompt(identity: DraftIdentity): void {
  rememberMessage(identity)
  const { text } = getComposerText(identity)
  const input = useComposerInputStore.getState()
  const others = selectAttachedFiles(input, identity).filter((file) => !isOfEarlierPrompt(file) && !isCited(text, file.filename))
  input.setAttachedFiles(identity, others)
}

/**
 * Of the files of an earlier prompt those that its words name are chosen again by them, as when it was written. Answers the others. What
 * it named in another project, or another checkout of this one, means nothing here: the history is for all of them.
 */
export function recallNamedFiles<File extends Pick<AttachedFile, 'dataUrl'>>(
  identity: DraftIdentity,
  text: string,
  files: readonly File[],
): File[] {
  const { directory } = identity
  return files.filter(({ dataUrl }) => {
    const path = normalizePath(decodeURIComponent(dataUrl.replace('file://', '')))
    const ends = path.split('/').map((_segment, index, all) => all.slice(index).join('/'))
    const names = findChosenFiles(text, new Set(ends.flatMap((end) => [end, `${end}/`])), directory, directory).map(({ name }) => name)
    const own = names.filter((name) => resolvePath(directory, name) === path)
    if (own.length > 0) changeComposerText(identity, { mentions: new Set([...getComposerText(identity).mentions, ...own]) })
    return own.length === 0 && (names.length === 0 || isInCheckout(path, directory))
  })
}

/** Before another earlier prompt shows: one that was changed is the user's own, with its files, behind what it covers. */
export function keepChangedPrompt(identity: DraftIdentity): void {
  const held = getComposerText(identity)
  if (!held.recall || held.text === held.recall.shown) return
  const input = useComposerInputStore.getState()
  const covered = input.setAside.get(draftKey(identity)) ?? []
  const { text, files } = nameApart(held.text, selectAttachedFiles(input, identity), covered)
  input.setAttachedFiles(identity, files)
  changeComposerText(identity, { text: writtenText({ ...held, text }), recall: null })
}

/** What was deleted from a message comes into no later one, whose files may have the same names. */
export function rememberSentMessage(identity: DraftIdentity): void {
  removals = removals.filter(({ key, text }) => key !== draftKey(identity) || text !== undefined)
  rememberMessage(identity)
}

export function removeFile(identity: DraftIdentity, { id }: AttachedFile): void {
  const files = selectAttachedFiles(useComposerInputStore.getState(), identity)
  useComposerInputStore.getState().removeAttachedFile(id)
  const kept = selectAttachedFiles(useComposerInputStore.getState(), identity)
  const gone = files.filter((file) => !kept.includes(file))
  remember({ key: draftKey(identity), files: gone, row: files })
  for (const { filename } of gone) removeCitation(identity, filename)
}

export function removeCitation(identity: DraftIdentity, filename: string): void {
  const { text } = getComposerText(identity)
  const places = findAttachmentReferences(text, [filename])
  const without = places.reduceRight((left, { start, end }) => left.slice(0, start) + left.slice(end).replace(/^ /, ''), text)
  if (places.length > 0) changeComposerText(identity, { text: without })
}

/** In its place: "the first picture" is still the first. */
function putBack(identity: DraftIdentity, { files, row }: Removal): void {
  restoreAttachments([...files], identity)
  const held = selectAttachedFiles(useComposerInputStore.getState(), identity)
  const inRow = row.flatMap(({ filename }) => held.filter((file) => file.filename === filename))
  useComposerInputStore.getState().setAttachedFiles(identity, [...new Set([...inRow, ...held])])
}

/**
 * After each edit of the user. `before`: the text until then. New words over old ones leave the files, which stand above them: whoever
 * begins a message anew keeps its screenshot.
 */
export function followCitations(identity: DraftIdentity, before: string, isInsertion = false): void {
  const { text } = getComposerText(identity)
  const attached = selectAttachedFiles(useComposerInputStore.getState(), identity)
  const isMissing = (file: AttachedFile) => isCited(text, file.filename) && !attached.some(({ filename }) => filename === file.filename)
  const missed = removals.filter(({ key, files }) => key === draftKey(identity) && files.some(isMissing))
  const whole = missed.findLast((removal) => removal.text === text)
  // An earlier prompt may have brought a file with the name of one that was deleted before: only the last one is meant.
  const newest = new Map<string, Removal>()
  for (const removal of missed.filter((one) => one.text === undefined))
    for (const { filename } of removal.files.filter(isMissing)) newest.set(filename, removal)
  const back = whole ? [whole] : [...new Set(newest.values())]
  if (back.length > 0) {
    removals = removals.filter((removal) => !back.includes(removal))
    for (const removal of back.toReversed()) putBack(identity, removal)
  }
  if (isInsertion) return
  // A bracket that now stands behind a citation makes it look like the label of a link.
  for (const file of selectAttachedFiles(useComposerInputStore.getState(), identity))
    if (isCited(before, file.filename) && !text.includes(`[${file.filename}]`)) removeFile(identity, file)
}

/** For words that come into a message: their files get names that none of `held` has. A document cites its pictures by theirs. */
function nameApart(text: string, files: readonly AttachedFile[], held: readonly AttachedFile[]) {
  const namable = files.filter((file) => isCited(text, file.filename) || !file.sourceDocumentId)
  const named = [...new Map(namable.map((file) => [file.filename, file])).values()]
  const names = uniqueAttachmentNames(
    named.map(({ filename: name, mimeType }) => ({ name, type: mimeType })),
    held.map(({ filename }) => filename),
  )
  const newNames = new Map(named.map(({ filename }, index) => [filename, names[index]!]))
  const rename = (file: AttachedFile) => {
    const filename = newNames.get(file.filename) ?? file.filename
    // Under a new id, by which it is also stored anew.
    return filename === file.filename ? file : { ...file, id: newAttachmentId(), filename, file: fileWithName(file.file, filename) }
  }
  const cite = (_citation: string, name: string) => `[${newNames.get(name) ?? name}]`
  return { text: text.replace(/\[([^[\]]+)\]/g, cite), files: files.map(rename) }
}

/** For a message that comes back beside another one. Undo may have brought it back already. */
export function nameApartFrom(identity: DraftIdentity, text: string, files: readonly AttachedFile[]) {
  const others = filesKnownTo(identity).filter(({ id }) => !files.some((file) => file.id === id))
  return nameApart(text, files, others)
}

/** For a message that comes back as it was sent, and goes again as such: what is written here takes other names than its files have. */
export function giveWay(identity: DraftIdentity, returned: readonly AttachedFile[]): void {
  const { text, recall } = getComposerText(identity)
  const held = selectAttachedFiles(useComposerInputStore.getState(), identity)
  const named = nameApart(text, held, returned)
  if (recall || named.files.every((file, index) => file === held[index])) return
  rememberMessage(identity)
  useComposerInputStore.getState().setAttachedFiles(identity, [])
  restoreAttachments(named.files, identity)
  changeComposerText(identity, { text: named.text })
}

/** The message from which something was copied last. A button that copies other words says nothing of it. */
let copied: (Omit<Required<Removal>, 'row'> & { mentions: ReadonlySet<string> }) | null = null
for (const type of ['copy', 'cut'])
  globalThis.document?.addEventListener(
    type,
    ({ target }) => {
      const key = target instanceof Element && target.closest<HTMLElement>('[data-writes-to]')?.dataset.writesTo
      if (!key) return void (copied = null)
      const identity = identityOfDraftKey(key)
      const { text, mentions } = getComposerText(identity)
      const files = selectAttachedFiles(useComposerInputStore.getState(), identity)
      copied = { key, files, text, mentions }
    },
    { capture: true },
  )

/** Words of a message come with the files that they cite or name, under names that are right here. False for all other words. */
export function pasteCopiedWords(event: Event, text: string, { identity, editor }: Pick<PasteTarget, 'identity' | 'editor'>): boolean {
  if (!copied || identityOfDraftKey(copied.key).runtimeKey !== identity.runtimeKey) return false
  if (!copied.text.includes(text.replaceAll('\r\n', '\n').trim())) return false
  const { key, files, mentions } = copied
  const chosen = findChosenFiles(text, mentions, identityOfDraftKey(key).directory, identity.directory)
  const words = chosen.reduceRight(renameFile, text)
  // In another checkout of the project the names stay, but may be links to anywhere there: then they are only guesses.
  const isSameFile = words !== text || identityOfDraftKey(key).directory === identity.directory
  const names = chosen.flatMap(({ name }) => (isSameFile || isAbsolutePath(name) ? name : []))
  if (names.length > 0) changeComposerText(identity, { mentions: new Set([...getComposerText(identity).mentions, ...names]) })
  const cited = files.filter((file) => isCited(text, file.filename))
  const held = filesKnownTo(identity)
  // One that was converted since, or came from an earlier prompt, has a longer id.
  const missing = cited.filter((file) => key !== draftKey(identity) || !held.some(({ id }) => id.includes(file.id)))
  // The editor pastes what is only moved within its message.
  if (missing.length === 0 && words === text) return cited.length > 0
  const named = nameApart(words, missing, held)
  const copies = named.files.flatMap((file, index) => {
    const copy = { ...file, id: newAttachmentId() }
    if (!file.sourceDocumentId) return copy
    const sourceDocumentId = newAttachmentId()
    const others = files.filter((other) => other !== missing[index] && other.sourceDocumentId === file.sourceDocumentId)
    return [copy, ...others.map((other) => ({ ...other, id: newAttachmentId() }))].map((part) => ({ ...part, sourceDocumentId }))
  })
  restoreAttachments(copies, identity)
  event.preventDefault()
  editor.insertText(named.text, { asPaste: true })
  return true
}
