import { createAttachmentRecords } from './attachment-records'
import { getAttachmentGeneration, useComposerInputStore } from '../drafts/composer-input-store'

const attempts = 3

/** Converts a file and adds it to the selected draft. Never fails; false when nothing was added. */
export async function addAttachedFile(file: File): Promise<boolean> {
  const generation = getAttachmentGeneration()
  const attachedNames = () => useComposerInputStore.getState().attachedFiles.map(({ filename }) => filename)
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    const records = await createAttachmentRecords(file, attachedNames()).catch((error: unknown) => {
      console.warn(`Could not attach ${file.name}:`, error)
    })
    if (!records || generation !== getAttachmentGeneration()) return false
    // A document cites its images by name, and another file may have taken one of them meanwhile.
    const taken = new Set(attachedNames().map((name) => name.toLowerCase()))
    if (records.slice(1).some(({ filename }) => taken.has(filename.toLowerCase()))) continue
    useComposerInputStore.setState(({ attachedFiles }) => ({ attachedFiles: [...attachedFiles, ...records] }))
    return true
  }
  return false
}
