/*
 * Works out what of the file open in the editor can still be attached, and draws a dashed chip
 * that attaches it. `findEditorOffer` compares the file with the draft's attachments, and its
 * result supplies the props of `ActiveEditorChip`.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { ActiveEditorFile } from '../../runtime/apis'
import { attachEditorFile, attachEditorSelection } from '../../sessions/attachments/attach-from-editor'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { FileIcon } from '../../ui/icons/file-icon'
import { ChipButton } from './attachment-chips'
import { chipClasses } from './chip-look'

type EditorOffer = { file: ActiveEditorFile; selection?: { lines: string; name: string; text: string } }

/** What of the file open in the editor is not attached yet: its selection first, then the file. */
export function findEditorOffer(file: ActiveEditorFile | null, attachments: readonly AttachedFile[]): EditorOffer | null {
  if (!file) return null
  // Only attachments that came from the editor count, so the same file attached in another way
  // does not suppress the offer.
  const own = attachments.filter(({ source, vscodePath }) => source === 'vscode' && vscodePath === file.filePath)
  if (file.selection) {
    const { startLine, endLine, text } = file.selection
    const lines = startLine === endLine ? `${startLine}` : `${startLine}-${endLine}`
    const name = `${file.relativePath}:${lines}`
    if (!own.some(({ vscodeSource, filename }) => vscodeSource === 'selection' && filename === name))
      return { file, selection: { lines, name, text } }
  }
  return own.some(({ vscodeSource }) => vscodeSource === 'file') ? null : { file }
}

type ActiveEditorChipProps = EditorOffer & { identity: DraftIdentity }

export function ActiveEditorChip({ identity, file: { filePath, fileName, relativePath, fileSize }, selection }: ActiveEditorChipProps) {
  const { t } = useI18n()
  const attach = () => {
    // The selected text is wrapped in a file of its own, under the name that the offer was given.
    if (selection) void attachEditorSelection(identity, filePath, new File([selection.text], selection.name, { type: 'text/plain' }))
    else attachEditorFile(identity, filePath, fileName, fileSize)
  }
  const label = selection
    ? t('chat.fileAttachment.activeEditor.pinSelection')
    : t('chat.fileAttachment.activeEditor.addFile', { name: fileName })
  return (
    <span title={relativePath} className={`${chipClasses} border-dashed ps-1 text-muted-foreground italic`}>
      <ChipButton icon={selection ? 'pushpin-2' : 'add'} label={label} onClick={attach} />
      <FileIcon filePath={fileName} className="size-3.5" />
      <span dir="ltr" className={selection ? undefined : 'max-w-55 truncate'}>
        {selection ? `${fileName}:${selection.lines}` : fileName}
      </span>
    </span>
  )
}
