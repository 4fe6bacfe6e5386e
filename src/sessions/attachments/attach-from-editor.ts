import { toFileUrl } from '../../lib/paths'
import type { DraftIdentity } from '../drafts/composer-drafts'
import { newAttachmentId, selectAttachedFiles, useComposerInputStore } from '../drafts/composer-input-store'
import type { AttachedFile } from './attached-file'
import { readFileAsDataUrl } from './data-url'

// What is open in the editor that shows this window.

export function attachEditorFile(identity: DraftIdentity, path: string, name: string, size = 0): void {
  const file = new File([], name, { type: 'text/plain' })
  add(identity, { file, size, dataUrl: toFileUrl(path), vscodePath: path, vscodeSource: 'file' })
}

/** `file`: what is selected, named after its place. */
export async function attachEditorSelection(identity: DraftIdentity, path: string, file: File): Promise<void> {
  const dataUrl = await readFileAsDataUrl(file, file.type)
  add(identity, { file, size: file.size, dataUrl, vscodePath: path, vscodeSource: 'selection' })
}

/** A second click adds nothing. */
function add(
  identity: DraftIdentity,
  given: Pick<AttachedFile, 'file' | 'size' | 'dataUrl'> & Required<Pick<AttachedFile, 'vscodePath' | 'vscodeSource'>>,
): void {
  const { name: filename, type: mimeType } = given.file
  const isSame = ({ vscodePath, vscodeSource, filename: name }: AttachedFile) => {
    return vscodePath === given.vscodePath && vscodeSource === given.vscodeSource && name === filename
  }
  if (selectAttachedFiles(useComposerInputStore.getState(), identity).some(isSame)) return
  useComposerInputStore.getState().addAttachedFiles(identity, [{ ...given, id: newAttachmentId(), mimeType, filename, source: 'vscode' }])
}
