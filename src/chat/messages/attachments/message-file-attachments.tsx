/*
 * Shows a message's files as chips and its images as a scrolling strip of thumbnails. The parts
 * are listed as sent files, `useLoadableFiles` gives them addresses a browser can load, and
 * `openerOf` finds what a click does. Thumbnails load in turn: each reports when it has loaded or
 * finally failed, which lets the next one begin. One that fails also asks for new addresses and
 * then fetches its picture by another way.
 */
import { type ReactNode, useMemo, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { openExtensionLink } from '../../../kit/extension-links'
import { isDrawioFile, isExcalidrawFile } from '../../../lib/file-kinds'
import { openWebLink } from '../../../markdown/links/open-web-link'
import type { PartRecord } from '../../../runtime/opencode/records'
import { fetchedAddress } from '../../../runtime/loadable-address'
import { mergeClassNames } from '../../../ui/class-names'
import { FileIcon } from '../../../ui/icons/file-icon'
import { Icon } from '../../../ui/icons/icon'
import { ScrollShadow } from '../../../ui/scrolling/scroll-shadow'
import { toast } from '../../../ui/toast'
import { useFileOpener } from '../../tools/open-tool-file'
import { isWebAddress } from '../../tools/outputs/web-link'
import type { ShowToolPopup } from '../../tools/popup'
import { fileUrlPath } from '../message-parts'
import { fileChipClasses } from './file-chip-classes'
import { findAddress, useLoadableFiles } from './loadable-files'
import { filePopup, imagePopup, isShowableText, listSentFiles, type SentFile } from './sent-files'

type MessageFileAttachmentsProps = {
  /** Parts that are no files are passed over. */
  files: readonly PartRecord[]
  /**
   * Without it, images and text files have no opener and are shown as plain tiles.
   */
  onShowPopup?: ShowToolPopup
  className?: string
}

/** The files that came with a prompt, or out of a tool: thumbnails for images, chips for the rest. */
export function MessageFileAttachments({ files: parts, onShowPopup, className = 'mt-2' }: MessageFileAttachmentsProps) {
  const { t } = useI18n()
  const { openFile } = useFileOpener()
  // The memo is needed for more than speed. `useLoadableFiles` tells by the identity of this array
  // whether its loaded addresses still belong to it, so a new array in each render would discard
  // them and load again.
  const sent = useMemo(() => listSentFiles(parts, t('chat.message.unnamedFile')), [parts, t])
  const { files, isAwaited, renewAddresses } = useLoadableFiles(sent)
  // One after the other: many photos at once would take all the connections that a browser has to its server.
  const [settled, setSettled] = useState(0)
  if (files.length === 0) return null
  // An image with an empty address, as when the server doesn't have it, is in neither list and
  // leaves no gap.
  const images = files.filter(({ isImage, url }) => isImage && url)
  const others = files.filter(({ isImage }) => !isImage)

  /** Nothing where there is no way to show the file. */
  const openerOf = (file: SentFile): (() => void) | undefined => {
    // An awaited file still carries its original address, which the browser can't load.
    if (!file.url || isAwaited(file)) return undefined
    const { extensionId } = file
    if (extensionId !== undefined) return () => void openExtensionLink(file.url, extensionId)
    if (file.linkIcon) return () => openWebLink(file.url)
    // Finds the image by identity, which works because `file` comes out of this same array. The
    // popup gets all images and the place of the clicked one.
    if (file.isImage) return onShowPopup && (() => onShowPopup(imagePopup(images, images.indexOf(file))))
    if (isWebAddress(file.url)) return () => openWebLink(file.url)
    // Empty for other addresses, so that the check for drawings below looks at local files alone.
    const path = file.url.startsWith('file://') ? fileUrlPath(file.url) : ''
    if (isDrawioFile(path) || isExcalidrawFile(path)) return openFile && (() => openFile(path))
    if (!onShowPopup || !isShowableText(file)) return undefined
    // The second handler catches a file that could not be read, but not an error thrown by
    // `onShowPopup` itself.
    return () => void filePopup(file).then(onShowPopup, (error: unknown) => toast.failure(t('chat.message.fileNotRead'), error))
  }

  return (
    <div className={mergeClassNames('flex flex-col gap-1.5', className)}>
      {others.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {others.map((file) => (
            <FileChip key={file.id} file={file} onOpen={openerOf(file)} />
          ))}
        </div>
      )}
      {images.length > 0 && (
        <ScrollShadow orientation="horizontal" size={32} className="flex gap-1.5 overflow-x-auto">
          {images.map((file, index) => (
            <Thumbnail
              key={file.id}
              file={file}
              isAwaited={isAwaited(file) || index > settled}
              onOpen={openerOf(file)}
              onSettled={() => setSettled((count) => Math.max(count, index + 1))}
              onFailure={renewAddresses}
            />
          ))}
        </ScrollShadow>
      )}
    </div>
  )
}

type FileViewProps = { file: SentFile; onOpen?(): void }

/**
 * A button when there is something to open, else a span of the same look and tooltip.
 */
function Frame({ file, onOpen, className, children }: FileViewProps & { className: string; children: ReactNode }) {
  if (!onOpen)
    return (
      <span title={file.tooltip} className={className}>
        {children}
      </span>
    )
  return (
    <button type="button" title={file.tooltip} className={className} onClick={onOpen}>
      {children}
    </button>
  )
}

function FileChip({ file, onOpen }: FileViewProps) {
  const icon = file.linkIcon ?? (file.mime.includes('pdf') ? 'file-pdf' : null)
  return (
    <Frame file={file} onOpen={onOpen} className={onOpen ? fileChipClasses.clickable : fileChipClasses.chip}>
      {icon ? <Icon name={icon} className="size-3.5 text-muted-foreground" /> : <FileIcon filePath={file.name} className="size-3.5" />}
      <bdi className={file.linkIcon ? 'max-w-55 truncate' : 'max-w-35 truncate'}>{file.name}</bdi>
    </Frame>
  )
}

/**
 * `isAwaited` also covers the wait for a turn. With 3 images, `settled` starts at 0 and just index
 * 0 may load; when it settles the count becomes 1 and index 1 follows.
 */
type ThumbnailProps = FileViewProps & { isAwaited: boolean; onSettled(): void; onFailure(): void }

/** One whose picture is awaited takes its room already, and keeps it while the line is broken. */
function Thumbnail({ file, isAwaited, onOpen, onSettled, onFailure }: ThumbnailProps) {
  /** Null while the application itself fetches what the element could not load. */
  const [fetched, setFetched] = useState<string | null>()
  // Undefined means that the element has not failed yet and uses the file's own address. After a
  // failure the fetched one takes precedence, even when `file.url` is renewed. An empty string
  // means that there is no picture, and the thumbnail disappears.
  const address = fetched === undefined ? file.url : fetched
  if (address === '') return null

  /** An element doesn't say why it shows nothing. */
  async function fetchPicture(): Promise<void> {
    // The content of such an address is already in the page, so asking the server again would
    // bring nothing new.
    const isHere = /^(?:data|blob):/i.test(address!)
    // Takes the broken image out while the frame stays, so the strip doesn't move during the
    // fetch.
    setFetched(null)
    onFailure()
    // Retries for as long as the connection is the cause, and is empty on any other error.
    const found = isHere ? '' : await findAddress(() => fetchedAddress(file.url))
    setFetched(found)
    // Passes the turn on when there is no picture. When there is one, the new element's `onLoad`
    // does it.
    if (!found) onSettled()
  }

  const classes = mergeClassNames(
    'size-12 shrink-0 overflow-hidden rounded-lg border bg-muted -outline-offset-2 sm:size-14 md:size-16',
    onOpen && 'cursor-zoom-in hover:border-border-strong active:opacity-80',
  )
  return (
    <Frame file={file} onOpen={onOpen} className={classes}>
      {!isAwaited && address && (
        <img
          src={address}
          alt={file.name}
          loading="lazy"
          decoding="async"
          className="size-full object-cover"
          onLoad={onSettled}
          onError={() => void fetchPicture()}
        />
      )}
    </Frame>
  )
}
