import { translateNow } from '../../../i18n/translate-now'
import { addAttachedFile } from '../../../sessions/attachments/add-attached-file'
import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { toast } from '../../../ui/toast'
import { admitFiles, reportRefusedFiles } from '../../attachments/attach-files'
import type { ComposerEditorHandle, EditorSelection } from '../../editor/editor-types'
import { attachmentReferenceText, combinePastedText, fileWithName, fitInsertion, uniqueAttachmentNames } from '../../editor/paste-text'

/** The names of files that are still being read: a second paste must not choose them again. */
const reservedNames = new Set<string>()

const readings = new Set<Promise<unknown>>()

/** Settles when what was pasted, dropped or picked is attached; null when nothing is being read. */
export function whenFilesAreAttached(): Promise<unknown> | null {
  return readings.size > 0 ? Promise.allSettled(readings) : null
}

/** A send waits for it. */
export function trackReading<Result>(reading: Promise<Result>): Promise<Result> {
  readings.add(reading)
  return reading.finally(() => readings.delete(reading))
}

const selectedDraft = () => useComposerInputStore.getState().attachmentDraftKey

function reserveNames(files: readonly File[]): File[] {
  const attached = useComposerInputStore.getState().attachedFiles.map(({ filename }) => filename)
  const names = uniqueAttachmentNames(files, [...attached, ...reservedNames])
  for (const name of names) reservedNames.add(name)
  return files.map((file, index) => fileWithName(file, names[index]!))
}

/** With a blank between it and the words around it. */
export function insertFitted(editor: ComposerEditorHandle, text: string, { start, end }: EditorSelection = editor.getSelection()): void {
  const value = editor.getValue()
  if (text) editor.replaceRange(start, end, fitInsertion(text, value.slice(0, start), value.slice(end)))
}

export function removeReference(editor: ComposerEditorHandle, filename: string): void {
  const reference = attachmentReferenceText([filename])
  const value = editor.getValue()
  const start = value.indexOf(reference)
  const end = start + reference.length
  if (start >= 0 && value[end] !== '(') editor.replaceRange(start, value[end] === ' ' ? end + 1 : end, '')
}

/** Images are cited at once, other files when they are attached. It stops when the user goes to another chat. */
export function attachPastedFiles(editor: ComposerEditorHandle, files: File[], text = ''): Promise<void> {
  return trackReading(attachAndCite(editor, files, text))
}

async function attachAndCite(editor: ComposerEditorHandle, given: File[], text: string): Promise<void> {
  const draft = selectedDraft()
  const files = reserveNames(admitFiles(given))
  const isImage = ({ type }: File) => type.startsWith('image/')
  const cite = (cited: File[]) => attachmentReferenceText(cited.map(({ name }) => name))
  insertFitted(editor, combinePastedText(text, cite(files.filter(isImage))))
  const refused: File[] = []
  try {
    for (const file of files) {
      if (!(await addAttachedFile(file))) refused.push(file)
      if (selectedDraft() !== draft) return
    }
  } finally {
    for (const { name } of files) reservedNames.delete(name)
  }
  for (const { name } of refused.filter(isImage)) removeReference(editor, name)
  insertFitted(editor, cite(files.filter((file) => !isImage(file) && !refused.includes(file))))
  if (refused.length > 0) reportRefusedFiles(refused.map(({ name }) => name))
}

/** Answers how to cite it; null when it was not attached. */
export async function attachPastedText(text: string, citeAtOnce?: ComposerEditorHandle): Promise<string | null> {
  const draft = selectedDraft()
  const [file] = reserveNames(admitFiles([new File([text], 'pasted-text.txt', { type: 'text/plain' })]))
  if (!file) return null
  const reference = attachmentReferenceText([file.name])
  if (citeAtOnce) insertFitted(citeAtOnce, reference)
  const isAttached = await trackReading(addAttachedFile(file))
  reservedNames.delete(file.name)
  if (isAttached) return reference
  if (citeAtOnce && selectedDraft() === draft) removeReference(citeAtOnce, file.name)
  toast.error(translateNow('chat.chatInput.toast.clipboardTextAttachFailed'))
  return null
}
