import type { AttachedFile } from './attached-file'
import type { DraftIdentity } from '../drafts/composer-drafts'
import { newAttachmentId, useComposerInputStore } from '../drafts/composer-input-store'
import { lateModule, loadAnyway } from '../../ui/late-module'

// A file belongs to the message that it was chosen for, whatever the window shows when it is ready, and also when the message
// has been sent by then. Until it can be sent a chip stands for it.

/** "gone": by the time it was ready, the draft had it no more. */
export type AttachingOutcome = 'attached' | 'refused' | 'gone'

export class UnattachedFileError extends Error {
  override name = 'UnattachedFileError'

  constructor(
    readonly filename: string,
    cause?: unknown,
  ) {
    super(`The file ${filename} could not be attached`, { cause })
  }
}

const attempts = 3

const lateConverters = lateModule(() => import('./attachment-records'))

/** A photo that models can't read goes out as one that they can. */
export function nameOnceConverted({ name }: { name: string }): string {
  return name.replace(/\.hei[cf]$/i, '.jpg')
}

/** What becomes of each chip, wherever it is by then. Nothing comes of a file that can't be attached. */
const conversions = new WeakMap<AttachedFile, Promise<AttachedFile[]>>()

/** Shows all of them at once in the draft, and then converts one after another. */
export async function attachFiles(identity: DraftIdentity, files: readonly File[]): Promise<AttachingOutcome[]> {
  const chips = files.map((file): AttachedFile => ({
    id: newAttachmentId(),
    file,
    isConverting: true,
    dataUrl: '',
    mimeType: file.type,
    filename: nameOnceConverted(file),
    size: file.size,
    source: 'local',
  }))
  useComposerInputStore.getState().addAttachedFiles(identity, chips)
  return finishChips(chips)
}

/** Goes on with the chips that have come back into a draft, from an earlier page or from a message that wasn't sent. */
export async function finishChips(files: readonly AttachedFile[]): Promise<AttachingOutcome[]> {
  const outcomes: AttachingOutcome[] = []
  for (const chip of files) {
    if (!chip.isConverting) continue
    let outcome: AttachingOutcome = 'gone'
    const findDraft = () => {
      const { attachments } = useComposerInputStore.getState()
      return [...attachments.values()].find((list) => list.some(({ id }) => id === chip.id))
    }
    await convert(chip, findDraft, (records) => {
      if (!findDraft()) return
      outcome = records.length > 0 ? 'attached' : 'refused'
      useComposerInputStore.getState().replaceAttachedFile(chip.id, records)
    })
    outcomes.push(outcome)
  }
  return outcomes
}

/** What a message sends that has left its draft. Rejects with `UnattachedFileError`. */
export async function whenConverted(files: readonly AttachedFile[]): Promise<AttachedFile[]> {
  const converted: AttachedFile[] = []
  for (const file of files) {
    if (!file.isConverting) converted.push(file)
    else {
      await convert(
        file,
        () => converted,
        (records) => {
          if (records.length === 0) throw new UnattachedFileError(file.filename)
          converted.push(...records)
        },
      )
    }
  }
  return converted
}

/** A document cites its images by name, and another file of the message may take one of them meanwhile: then it is converted anew. */
async function convert(
  chip: AttachedFile,
  readMessage: () => readonly AttachedFile[] | undefined,
  accept: (records: AttachedFile[]) => void,
): Promise<void> {
  const namesBeside = () => (readMessage() ?? []).flatMap(({ id, filename }) => (id === chip.id ? [] : filename))
  for (let attempt = 1; ; attempt += 1) {
    const conversion = conversions.get(chip) ?? createRecords(chip, namesBeside())
    conversions.set(chip, conversion)
    const records = await conversion
    const taken = new Set(namesBeside().map((name) => name.toLowerCase()))
    if (!records.slice(1).some(({ filename }) => taken.has(filename.toLowerCase()))) return accept(records)
    if (conversions.get(chip) === conversion) conversions.delete(chip)
    if (attempt === attempts) return accept([])
  }
}

/** Two windows that convert the same chip make the same records of it. */
async function createRecords(chip: AttachedFile, takenNames: readonly string[]): Promise<AttachedFile[]> {
  try {
    const { createAttachmentRecords, takeSentFile } = await loadAnyway(lateConverters)
    const records = chip.dataUrl ? [await takeSentFile(chip)] : ((await createAttachmentRecords(chip.file, takenNames)) ?? [])
    return records.map((record, index) => ({ ...record, id: `${chip.id}.${index}` }))
  } catch (error) {
    console.warn(`Could not attach ${chip.filename}:`, error)
    return []
  }
}
