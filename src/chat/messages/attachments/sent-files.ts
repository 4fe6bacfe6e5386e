import { dataUrlToBytes } from '../../../lib/data-url-bytes'
import { formatFileSize } from '../../../i18n/file-size'
import { getLanguageForPath } from '../../../lib/languages'
import type { FilePart, PartRecord } from '../../../runtime/opencode/records'
import { isOnlyOnServer, readSentFile } from '../../../runtime/opencode/sent-files'
import { dataUrlByteSize } from '../../../sessions/attachments/data-url'
import type { IconName } from '../../../ui/icons/icon'
import type { ToolOutputPopup } from '../../tools/popup'

/** A file of a message, as the views need it. */
export type SentFile = FilePart & {
  name: string
  size?: number
  /** The name, with the size where that is known. */
  tooltip: string
  isImage: boolean
  /** For a linked issue or change request. */
  linkIcon?: IconName
}

export function listSentFiles(parts: readonly PartRecord[], unnamed: string): SentFile[] {
  return parts.flatMap((part) => (part.type === 'file' && (part.mime || part.url) ? describeFile(part, unnamed) : []))
}

function describeFile(part: FilePart, unnamed: string): SentFile {
  const { mime, url, filename } = part
  const linkKind = /^application\/vnd\.(?:github|morvalen)\.([\w-]+)-link$/.exec(mime)?.[1]
  const linkIcon = linkKind ? (linkKind.endsWith('issue') ? 'record-circle' : 'git-pull-request') : undefined
  // The end of such an address is no name.
  const path = filename || (holdsContent(url) ? '' : url)
  const name = (linkKind && filename?.trim()) || path.split(/[/\\]/).at(-1) || path || unnamed
  const size = dataUrlByteSize(url) || undefined
  // Asking for a picture on the web would tell a stranger that somebody reads this, and whatever its address says.
  const isImage = mime.startsWith('image/') && (holdsContent(url) || /^(?:$|blob:|file:)/i.test(url))
  return { ...part, name, size, linkIcon, isImage, tooltip: size ? `${name} (${formatFileSize(size)})` : name }
}

const holdsContent = (url: string) => /^data:/i.test(url) || isOnlyOnServer(url)

/** `images` are all of the message: the viewer leafs through them. */
export function imagePopup(images: readonly SentFile[], index: number): ToolOutputPopup {
  const gallery = images.map(({ url, mime, name, size }) => ({ url, mimeType: mime, filename: name, size }))
  const image = gallery[index]!
  const { filename, mimeType: mime, size } = image
  const metadata = { tool: 'image-preview', filename, mime, size }
  return { open: true, title: filename, content: '', metadata, image: { ...image, gallery, index } }
}

export function isShowableText({ mime, url }: SentFile): boolean {
  return holdsContent(url) && /^text\/|[/+](?:json|xml|yaml|toml|javascript|typescript|x-sh)\b/.test(mime)
}

/** For a text. Rejects when the server no longer has it. */
export async function filePopup({ name, url }: SentFile): Promise<ToolOutputPopup> {
  const content = isOnlyOnServer(url) ? await readSentFile(url) : new Blob([dataUrlToBytes(url) ?? ''])
  return { open: true, title: name, content: await content.text(), language: getLanguageForPath(name) ?? undefined }
}
