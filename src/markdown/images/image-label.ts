import { decodeAddress } from '../../lib/decode-address'
import { escapeWrittenText } from '../parsing/escape-html'
import { isExternalSource, isLocalSource, isPlayableVideo, sourcePath } from './media-sources'

/** An image as the parser hands it over. */
export type ImageToken = { href: string; title?: string | null; text: string }

/** The name under which an image is shown before, or instead of, the image itself. */
function imageLabelFilename(source: string, alternativeText: string): string {
  const data = /^\s*data:image\/(png|jpeg|gif|webp)\b/i.exec(source)
  if (data) return alternativeText.trim() || `image.${data[1]?.toLowerCase().replace('jpeg', 'jpg') ?? 'png'}`
  const segment = sourcePath(source)
    .split('/')
    .findLast((part) => part.trim())
  return segment ? decodeAddress(segment) : alternativeText.trim()
}

/**
 * The image's name in place of the image. Behind a local one its file is loaded later, with the server's leave
 * (image-loader.ts); one on the web opens when the person asks for it.
 */
export function renderImageLabel({ href: source, title, text }: ImageToken, isInLink: boolean): string {
  if (isPlayableVideo(source)) return renderVideo(source, 'none', title)
  const sourceAttribute = !isInLink && isLocalSource(source) ? attribute('data-morvalen-markdown-image-source', source) : ''
  const label =
    `<span data-morvalen-markdown-image-label="true"${sourceAttribute}${attribute('title', title)}>` +
    `${escapeWrittenText(imageLabelFilename(source, text))}</span>`
  return isInLink || !isExternalSource(source) ? label : renderExternalLink(source, null, label)
}

export function renderVideo(source: string, preload: 'none' | 'metadata', title?: string | null): string {
  return `<video${attribute('src', source)} controls preload="${preload}"${attribute('title', title)}></video>`
}

export function renderExternalLink(href: string, title: string | null | undefined, content: string): string {
  const attributes = `${attribute('href', href)}${attribute('title', title)}`
  return `<a${attributes} class="external-link" target="_blank" rel="noopener noreferrer">${content}</a>`
}

/** With the blank before it; nothing for no value. */
export function attribute(name: string, value: string | null | undefined): string {
  return value == null ? '' : ` ${name}="${escapeWrittenText(value)}"`
}
