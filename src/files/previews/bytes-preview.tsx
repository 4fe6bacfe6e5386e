/*
 * Picks the preview for a file by the form its path suggests, and hands it the shared facts, a
 * name and a size. Pictures, fonts and media wait for an address to load from.
 */
import type { FileVersion } from '../../contract/files'
import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName } from '../../lib/paths'
import { bytesFormOf } from '../../kit/files/file-forms'
import { BinaryFilePreview } from './binary-file-preview'
import { DownloadButton } from './download-button'
import { useFileAddress } from './file-address'
import { FontFilePreview } from './font-file-preview'
import { MediaFilePreview } from './media-file-preview'
import { ImageFileViewer } from './pictures/image-file-viewer'

/** A file that is no text. */
export function BytesPreview({ path, directory, version }: { path: string; directory: string; version: FileVersion | undefined }) {
  const { t } = useI18n()
  const { address: src, renewAddress } = useFileAddress({ path, directory, version })
  // A path without a known form counts as binary.
  const form = bytesFormOf(path) ?? 'binary'
  const facts = { name: pathBaseName(path), sizeBytes: version?.size }
  const download = <DownloadButton path={path} directory={directory} />
  // Comes before the check of the address, since this preview needs none and can be shown at once.
  if (form === 'binary') return <BinaryFilePreview {...facts} {...{ path, download }} />
  if (!src) return <p className="sr-only">{t('common.loading')}</p>
  if (form === 'image') return <ImageFileViewer src={src} {...facts} />
  if (form === 'font') return <FontFilePreview src={src} {...facts} />
  // A failure starts another round of building the address, which suits one that has run out.
  return <MediaFilePreview kind={form} {...{ src, download }} onFailure={renewAddress} {...facts} />
}
