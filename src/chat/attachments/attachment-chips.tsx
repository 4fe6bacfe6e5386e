import { type ComponentProps, useCallback } from 'react'
import { formatFileSize } from '../../i18n/file-size'
import { useI18n } from '../../i18n/i18n-provider'
import type { AttachedFile } from '../../sessions/attachments/attached-file'
import { mergeClassNames } from '../../ui/class-names'
import { findFirstHalf } from '../../ui/double-click'
import { FileIcon } from '../../ui/icons/file-icon'
import { Icon, type IconName } from '../../ui/icons/icon'
import { keepFocus } from '../../ui/keep-focus'
import { Spinner } from '../../ui/spinner'
import { chipClasses } from './chip-look'

/** A press leaves the focus in the editor. */
export function ChipButton({ icon, label, className, onClick, ...props }: ComponentProps<'button'> & { icon: IconName; label: string }) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      className={mergeClassNames(
        'mv-touch-target grid size-5 shrink-0 place-items-center rounded-sm text-muted-foreground',
        'hover:bg-hover hover:text-foreground active:bg-active',
        className,
      )}
      onMouseDown={keepFocus}
      // After the first half of a double click the button of something else may stand there.
      onClick={(event) => !findFirstHalf(event) && onClick?.(event)}
      {...props}
    >
      <Icon name={icon} className="size-3.5" />
    </button>
  )
}

/** For fingers there is room beside the button that takes it away, which takes the taps around it, too. */
const pictureSize = 'size-16 pointer-coarse:size-20'

type ChipProps = { file: AttachedFile; onRemove(): void }

/** A file that is still being converted is part of the message already. Pictures take the room that they will need. */
export function ConvertingChip({ file: { filename, mimeType }, onRemove }: ChipProps) {
  const { t } = useI18n()
  const isPicture = mimeType.startsWith('image/')
  return (
    <span
      title={filename}
      className={isPicture ? `relative grid place-items-center rounded-lg border ${pictureSize}` : `${chipClasses} pe-1`}
    >
      <Spinner className="size-3.5" />
      {!isPicture && <bdi className="max-w-50 truncate">{filename}</bdi>}
      <span
        role="status"
        className={isPicture ? 'absolute inset-x-0 bottom-1 truncate px-1 text-center text-meta' : 'shrink-0 text-muted-foreground'}
      >
        {t('chat.fileAttachment.converting')}
      </span>
      <ChipButton
        icon="close"
        label={t('chat.fileAttachment.actions.removeNamed', { name: filename })}
        className={isPicture ? 'absolute end-1 top-1' : undefined}
        onClick={onRemove}
      />
    </span>
  )
}

export function FileAttachmentChip({ file: { filename, size }, onRemove }: ChipProps) {
  const { t } = useI18n()
  return (
    <span title={filename} className={`${chipClasses} pe-1`}>
      <FileIcon filePath={filename} className="size-3.5" />
      <bdi className="max-w-50 truncate">{filename}</bdi>
      {size > 0 && (
        <bdi dir="ltr" className="shrink-0 text-muted-foreground tabular-nums">
          {formatFileSize(size)}
        </bdi>
      )}
      <ChipButton icon="close" label={t('chat.fileAttachment.actions.removeNamed', { name: filename })} onClick={onRemove} />
    </span>
  )
}

/** Null for what is no image, and for one that the page cannot load. */
export function previewUrlOf({ source, mimeType, dataUrl, serverPath }: AttachedFile): string | null {
  if (!mimeType.startsWith('image/')) return null
  if (source !== 'server' && dataUrl.startsWith('data:image/')) return dataUrl
  return serverPath && /^(?:data|blob|https?):/.test(serverPath) ? serverPath : null
}

export function ImageAttachmentChip({ file: { file, filename }, url, onRemove, onOpen }: ChipProps & { url: string; onOpen(): void }) {
  const { t } = useI18n()
  // Of what an earlier page attached there is only the address.
  const isAtHand = file.size > 0
  // The window stands still for each data: address of megabytes that an image is given. The file itself takes no time.
  const showFile = useCallback(
    (image: HTMLImageElement) => {
      if (file.size === 0) return
      const address = URL.createObjectURL(file)
      image.src = address
      return () => URL.revokeObjectURL(address)
    },
    [file],
  )
  return (
    <span className={`group relative block ${pictureSize}`}>
      <button
        type="button"
        title={filename}
        className="block size-full overflow-hidden rounded-lg border hover:border-border-strong active:opacity-80"
        onClick={onOpen}
      >
        <img
          ref={showFile}
          src={isAtHand ? undefined : url}
          alt={filename}
          loading="lazy"
          decoding="async"
          draggable={false}
          className="size-full object-cover"
          // The user may have deleted the file since.
          onError={({ currentTarget: image }) => image.src.startsWith('blob:') && (image.src = url)}
        />
      </button>
      <span
        className={mergeClassNames(
          'absolute end-1 top-1 rounded-sm bg-popover shadow-thumb',
          'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100',
        )}
      >
        <ChipButton
          icon="close"
          label={t('chat.fileAttachment.actions.removeNamed', { name: filename })}
          title={t('chat.fileAttachment.actions.removeImage')}
          onClick={onRemove}
        />
      </span>
    </span>
  )
}

/** A file or a selection of the editor that shows this window. The lines of a selection are never cut off. */
export function EditorFileChip({ file: { filename, vscodePath }, onRemove }: ChipProps) {
  const { t } = useI18n()
  const lines = /:\d+(?:-\d+)?$/.exec(filename)
  return (
    <span title={vscodePath} className={`${chipClasses} ps-1`}>
      <ChipButton icon="close" label={t('chat.fileAttachment.activeEditor.remove')} onClick={onRemove} />
      <FileIcon filePath={filename.slice(0, lines?.index)} className="size-3.5" />
      <span dir="ltr" className={lines ? undefined : 'max-w-50 truncate'}>
        {filename}
      </span>
    </span>
  )
}
