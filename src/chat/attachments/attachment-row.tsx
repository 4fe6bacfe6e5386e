/*
 * Lays out the attachments of a draft as a row of chips, pictures first, then the other files and
 * what the editor offers. The files come in as a prop, while the editor's file and the model's
 * abilities are read from stores. An image opens a popup whose gallery holds the row's loadable
 * images, and a note below warns of files that the reading model can't take.
 */
import { memo, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import type { SelectedModel } from '../../config/directory-config'
import { findProviderModel } from '../../config/models/provider-records'
import { useI18n } from '../../i18n/i18n-provider'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { findUnsupportedModalities } from '../../lib/prompt/attachment-types'
import { useChatActions } from '../../sessions/chat-scope'
import type { DraftIdentity } from '../../sessions/drafts/composer-drafts'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { ScrollShadow } from '../../ui/scrolling/scroll-shadow'
import { removeFile } from '../composer/intake/cited-files'
import { LatePopup } from '../tools/dialog/late-popup'
import type { ToolOutputPopup } from '../tools/popup'
import { ActiveEditorChip, findEditorOffer } from './active-editor-chip'
import { ConvertingChip, EditorFileChip, FileAttachmentChip, ImageAttachmentChip, previewUrlOf } from './attachment-chips'

type AttachmentRowProps = {
  identity: DraftIdentity
  files: AttachedFile[]
  /** Who will read the message, where that is not the window's current model. */
  model?: SelectedModel | null
  className?: string
}

/** What goes out with the next message. */
export const AttachmentRow = memo(function AttachmentRow({ identity, files, model, className }: AttachmentRowProps) {
  const { t } = useI18n()
  const offer = findEditorOffer(
    useComposerInputStore((state) => state.activeEditorFile),
    files,
  )
  const { focusInput } = useChatActions()
  const [popup, setPopup] = useState<ToolOutputPopup | null>(null)
  // Stands behind the hooks, which must run in each render. An offer from the editor is enough to
  // show the row without files.
  if (files.length === 0 && !offer) return null

  const remove = (file: AttachedFile) => {
    removeFile(identity, file)
    // The button that has the focus is about to go.
    if (document.activeElement instanceof HTMLButtonElement) focusInput()
  }
  // An image without an address that the page can load is left out here, and so from the gallery.
  const images = files.filter(previewUrlOf)
  // Images still being converted join the pictures even without an address. For a text file, a PNG
  // and a converting photo, in that order, the row shows PNG, photo, text file.
  const pictures = files.filter((file) => images.includes(file) || (file.isConverting && file.mimeType.startsWith('image/')))
  const open = (file: AttachedFile) => {
    // The address can't be null here, since `images` holds just the files that have one.
    const gallery = images.map((image) => ({
      url: previewUrlOf(image)!,
      mimeType: image.mimeType,
      filename: image.filename,
      size: image.size,
    }))
    // The lookup goes by object identity. It finds the file because `open` is handed only to chips
    // whose file has an address.
    const index = images.indexOf(file)
    const metadata = { tool: 'image-preview', filename: file.filename, mime: file.mimeType, size: file.size }
    setPopup({ open: true, title: file.filename, content: '', metadata, image: { ...gallery[index]!, gallery, index } })
  }
  // The order of the checks matters: a file being converted gets the waiting chip even if it has
  // an image address already, and an image from the editor is shown as a picture.
  const chipOf = (file: AttachedFile) => {
    const [url, onRemove] = [previewUrlOf(file), () => remove(file)]
    if (file.isConverting) return <ConvertingChip {...{ file, onRemove }} />
    if (url) return <ImageAttachmentChip {...{ file, url, onRemove }} onOpen={() => open(file)} />
    return file.source === 'vscode' ? <EditorFileChip {...{ file, onRemove }} /> : <FileAttachmentChip {...{ file, onRemove }} />
  }

  return (
    <div className={mergeClassNames('flex min-w-0 flex-col gap-1.5', className)}>
      <ScrollShadow
        as="ul"
        size={32}
        aria-label={t('chat.fileAttachment.list')}
        className="-m-2 flex max-h-[min(11rem,25vh)] flex-wrap items-end gap-1.5 overflow-y-auto p-2"
      >
        {[...pictures, ...files.filter((file) => !pictures.includes(file))].map((file) => (
          <li key={file.id} className="flex max-w-full">
            {chipOf(file)}
          </li>
        ))}
        {offer && (
          <li className="flex max-w-full">
            <ActiveEditorChip identity={identity} {...offer} />
          </li>
        )}
      </ScrollShadow>
      <UnreadableNote files={files} model={model} />
      {popup && <LatePopup popup={popup} onChange={setPopup} />}
    </div>
  )
})

function UnreadableNote({ files, model }: { files: readonly AttachedFile[]; model?: SelectedModel | null }) {
  const { t, locale } = useI18n()
  const reader = useConfigStore((state) => {
    // Without `model`, the provider and model currently chosen in the window are taken.
    return findProviderModel(state.providers, model?.providerId ?? state.currentProviderId, model?.modelId ?? state.currentModelId)
  })
  // A model that lists no inputs at all gives no warning, because an empty list would otherwise
  // make each file look unreadable.
  const unreadable = reader?.capabilities.input.length ? findUnsupportedModalities(files, reader.capabilities.input) : []
  if (!reader || unreadable.length === 0) return null
  // Two images and one PDF name two kinds, not three, since the set drops repeated words.
  const kinds = new Set(unreadable.map(({ modality }) => t(`chat.fileAttachment.modality.${modality}`)))
  return (
    <p role="status" className="flex items-center gap-1.5 text-meta text-warning">
      <Icon name="error-warning" className="size-3.5" />
      {t('chat.fileAttachment.unreadable', {
        model: reader.name,
        kinds: new Intl.ListFormat(locale, { type: 'disjunction' }).format(kinds),
      })}
    </p>
  )
}
