import { translateNow } from '../../i18n/translate-now'
import { attachFiles } from '../../sessions/attachments/add-attached-file'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { toast } from '../../ui/toast'
import type { EditorSelection } from './editor-types'
import { attachmentReferenceText, clipboardFiles, combinePastedText, fileWithName, fitInsertion, uniqueAttachmentNames } from './paste-text'

/** Where images are kept that outlive the page. */
type ImageKeeper = { keep(files: readonly File[]): void; drop(names: readonly string[]): void }

export type PastedImageAttachments = ReturnType<typeof createPastedImages>

/** Images pasted into a comment are cited at once, and attached when the comment is saved with them still in it. */
export function createPastedImages(keeper?: ImageKeeper) {
  const images = new Map<string, File>()
  /** Changed in place: an editor that holds it always sees the present names. */
  const pendingFilenames = new Set<string>()

  function add(file: File): void {
    images.set(file.name, file)
    pendingFilenames.add(file.name)
  }

  function discardPastedImages(): void {
    if (images.size > 0) keeper?.drop([...images.keys()])
    images.clear()
    pendingFilenames.clear()
  }

  return {
    pendingFilenames: pendingFilenames as ReadonlySet<string>,
    add,

    /** The edit that takes the place of the paste; null when there is no image in it. `identity`: the composer that the comment is for. */
    takePastedImages(identity: DraftIdentity, data: DataTransfer, text: string, { start, end }: EditorSelection) {
      const files = clipboardFiles(data).filter(({ type }) => type.startsWith('image/'))
      if (files.length === 0) return null
      const attached = selectAttachedFiles(useComposerInputStore.getState(), identity).map(({ filename }) => filename)
      const names = uniqueAttachmentNames(files, [...attached, ...pendingFilenames])
      const named = files.map((file, index) => fileWithName(file, names[index]!))
      named.forEach(add)
      keeper?.keep(named)
      const cited = combinePastedText(data.getData('text/plain'), attachmentReferenceText(names))
      return { from: start, to: end, insertion: fitInsertion(cited, text.slice(0, start), text.slice(end)) }
    },

    /** The images are in the composer at once: its message may leave right after. */
    async attachCitedImages(identity: DraftIdentity, text: string): Promise<void> {
      const cited = [...images.values()].filter(({ name }) => text.includes(attachmentReferenceText([name])))
      discardPastedImages()
      if (cited.length === 0) return
      const outcomes = await attachFiles(identity, cited)
      if (outcomes.includes('refused')) toast.error(translateNow('chat.chatInput.toast.clipboardAttachFailed'))
    },
  }
}
