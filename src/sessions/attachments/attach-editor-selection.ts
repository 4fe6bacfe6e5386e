import { getAttachmentGeneration, newAttachmentId, useComposerInputStore } from '../drafts/composer-input-store'
import { readFileAsDataUrl } from './data-url'

/** Selections that are being read: a second click must not attach them twice. */
const inFlight = new Set<string>()

/** Attaches what is selected in the editor, given as a text file that is named after the place. */
export async function addVSCodeSelectionAttachment(path: string, file: File): Promise<void> {
  const id = newAttachmentId()
  const generation = getAttachmentGeneration()
  const key = [generation, path, file.name].join('\0')
  const isAttached = useComposerInputStore.getState().attachedFiles.some((attached) => {
    return attached.vscodeSource === 'selection' && attached.filename === file.name && attached.vscodePath === path
  })
  if (isAttached || inFlight.has(key)) return

  inFlight.add(key)
  const dataUrl = await readFileAsDataUrl(file, file.type).catch(() => null)
  inFlight.delete(key)
  if (dataUrl === null || generation !== getAttachmentGeneration()) return
  useComposerInputStore.setState(({ attachedFiles }) => ({
    attachedFiles: [
      ...attachedFiles,
      {
        id,
        file,
        dataUrl,
        mimeType: file.type,
        filename: file.name,
        size: file.size,
        source: 'vscode',
        vscodePath: path,
        vscodeSource: 'selection',
      },
    ],
  }))
}
