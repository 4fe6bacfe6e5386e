import { translateNow } from '../../../i18n/translate-now'
import { attachFiles, nameOnceConverted } from '../../../sessions/attachments/add-attached-file'
import type { DraftIdentity } from '../../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { lateModule, loadAnyway } from '../../../ui/late-module'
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

export const citedFiles = lateModule(() => import('./cited-files'))

function nameApart(identity: DraftIdentity, files: readonly File[]): File[] {
  const attached = selectAttachedFiles(useComposerInputStore.getState(), identity).map(({ filename }) => filename)
  const names = uniqueAttachmentNames(files, [...attached, ...(citedFiles.get()?.namesOfRemoved(identity) ?? [])])
  return files.map((file, index) => fileWithName(file, names[index]!))
}

/** With a blank between it and the words around it. */
export function insertFitted(editor: ComposerEditorHandle, text: string, { start, end }: EditorSelection = editor.getSelection()): void {
  const value = editor.getValue()
  editor.setSelection(start, end)
  // As a paste it is complete, and opens no list.
  editor.insertText(fitInsertion(text, value.slice(0, start), value.slice(end)), { asPaste: true })
}

/** The files are cited at once. A citation whose file turns out to be none that can be read goes again, whatever the editor shows then. */
async function attachAndCite(identity: DraftIdentity, editor: ComposerEditorHandle | null, files: File[], text = ''): Promise<string[]> {
  if (editor) insertFitted(editor, combinePastedText(text, attachmentReferenceText(files.map(nameOnceConverted))))
  const [outcomes, { removeCitation }] = await Promise.all([attachFiles(identity, files), loadAnyway(citedFiles)])
  const refused = files.filter((_file, index) => outcomes[index] === 'refused').map(nameOnceConverted)
  for (const name of refused) removeCitation(identity, name)
  return refused
}

/** `editor`: where they are cited, with the text that came with them. */
export async function attachGivenFiles(
  identity: DraftIdentity,
  editor: ComposerEditorHandle | null,
  files: File[],
  text = '',
): Promise<void> {
  reportRefusedFiles(await attachAndCite(identity, editor, nameApart(identity, admitFiles(identity, files)), text))
}

/** Answers how to cite it; null when it was not attached. */
export async function attachPastedText(
  identity: DraftIdentity,
  text: string,
  citeAtOnce: ComposerEditorHandle | null = null,
): Promise<string | null> {
  const files = nameApart(identity, admitFiles(identity, [new File([text], 'pasted-text.txt', { type: 'text/plain' })]))
  if (files.length === 0) return null
  const refused = await attachAndCite(identity, citeAtOnce, files)
  if (refused.length === 0) return attachmentReferenceText(files.map(({ name }) => name))
  toast.error(translateNow('chat.chatInput.toast.clipboardTextAttachFailed'))
  return null
}
