import { isAbsolutePath } from '../../lib/paths'

// What an image in a text points at.

const videoEnding = /\.(?:mp4|m4v|webm|mov|ogv)$/i

/** A host that no address can name, under either protocol that a page of ours may have. */
const nowhere = 'text.invalid'
const pages = [`http://${nowhere}/`, `https://${nowhere}/`]

/**
 * On the web: loading it would tell a stranger that somebody reads this. Asked as the browser would read it, to which
 * "\\host/x" and "/\host/x" are other hosts too.
 */
export function isExternalSource(source: string): boolean {
  return pages.some((page) => {
    if (!URL.canParse(source, page)) return false
    const { protocol, hostname } = new URL(source, page)
    return ['http:', 'https:', 'ftp:'].includes(protocol) && hostname !== nowhere
  })
}

/** A picture that the text carries in itself. */
export function isImageData(source: string): boolean {
  return /^\s*data:image\/(?:png|jpeg|gif|webp)[;,]/i.test(source)
}

/** A file of the person's machine, or a picture within the text. */
export function isLocalSource(source: string): boolean {
  const text = source.trim()
  if (!text || text.startsWith('#') || isExternalSource(text)) return false
  return isImageData(text) || /^file:\/\//i.test(text) || isAbsolutePath(text) || !/^[a-z][a-z0-9+.-]*:/i.test(text)
}

export function isVideoFile(source: string): boolean {
  return videoEnding.test(sourcePath(source))
}

/** A video that a browser can play from here: on the web, or a file as this server sends it. */
export function isPlayableVideo(source: string): boolean {
  if (isExternalSource(source)) return isVideoFile(source)
  return /^\/(?:[^?#]*\/)?api\/fs\/raw\?/.test(source) && videoEnding.test(rawFilePath(source))
}

/** The part before "?" and "#", with "/" between its segments. */
export function sourcePath(source: string): string {
  return source.replace(/[?#].*$/s, '').replaceAll('\\', '/')
}

function rawFilePath(source: string): string {
  return new URLSearchParams(source.slice(source.indexOf('?'))).get('path') ?? ''
}
