import { translateNow } from '../../../i18n/translate-now'
import { attachFiles } from '../../../sessions/attachments/add-attached-file'
import { nameOnceConverted } from '../../../sessions/attachments/attachment-records'
import { identityOfDraftKey } from '../../../sessions/drafts/composer-drafts'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { toast } from '../../../ui/toast'
import { admitFiles, reportRefusedFiles } from '../../attachments/attach-files'
import type { ComposerEditorHandle, EditorSelection } from '../../../kit/editor/editor-types'
import {
  attachmentReferenceText,
  combinePastedText,
  fileWithName,
  fitInsertion,
  uniqueAttachmentNames,
} from '../../../kit/editor/paste-text'
import { changeComposerText, getComposerText } from '../content/composer-texts'

const selectedDraft = () => useComposerInputStore.getState().attachmentDraftKey

function nameApart(files: readonly File[]): File[] {
  const attached = useComposerInputStore.getState().attachedFiles.map(({ filename }) => filename)
  const names = uniqueAttachmentNames(files, attached)
  return files.map((file, index) => fileWithName(file, names[index]!))
}

/** With a blank between it and the words around it. */
export function insertFitted(editor: ComposerEditorHandle, text: string, { start, end }: EditorSelection = editor.getSelection()): void {
  const value = editor.getValue()
  if (text) editor.replaceRange(start, end, fitInsertion(text, value.slice(0, start), value.slice(end)))
}

function findReference(text: string, filename: string): EditorSelection | null {
  const reference = attachmentReferenceText([filename])
  const start = text.indexOf(reference)
  const end = start + reference.length
  return start < 0 || text[end] === '(' ? null : { start, end: text[end] === ' ' ? end + 1 : end }
}

export function removeReference(editor: ComposerEditorHandle, filename: string): void {
  const place = findReference(editor.getValue(), filename)
  if (place) editor.replaceRange(place.start, place.end, '')
}

/** The files are cited at once. A citation whose file turns out to be none that can be read goes again. */
async function attachAndCite(editor: ComposerEditorHandle, files: File[], text = ''): Promise<string[]> {
  const draft = selectedDraft()
  insertFitted(editor, combinePastedText(text, attachmentReferenceText(files.map(nameOnceConverted))))
  const outcomes = await attachFiles(files)
  const refused = files.filter((_file, index) => outcomes[index] === 'refused').map(nameOnceConverted)
  for (const name of refused) {
    if (selectedDraft() === draft || draft === null) removeReference(editor, name)
    else removeStoredReference(draft, name)
  }
  return refused
}

/** The editor shows another message by now. */
function removeStoredReference(draft: string, filename: string): void {
  const identity = identityOfDraftKey(draft)
  const { text } = getComposerText(identity)
  const place = findReference(text, filename)
  if (place) changeComposerText(identity, { text: text.slice(0, place.start) + text.slice(place.end) })
}

export async function attachPastedFiles(editor: ComposerEditorHandle, files: File[], text = ''): Promise<void> {
  reportRefusedFiles(await attachAndCite(editor, nameApart(admitFiles(files)), text))
}

/** Answers how to cite it; null when it was not attached. */
export async function attachPastedText(text: string, citeAtOnce?: ComposerEditorHandle): Promise<string | null> {
  const files = nameApart(admitFiles([new File([text], 'pasted-text.txt', { type: 'text/plain' })]))
  if (files.length === 0) return null
  const isRefused = citeAtOnce ? (await attachAndCite(citeAtOnce, files)).length > 0 : (await attachFiles(files))[0] === 'refused'
  if (!isRefused) return attachmentReferenceText(files.map(({ name }) => name))
  toast.error(translateNow('chat.chatInput.toast.clipboardTextAttachFailed'))
  return null
}
