import { getMimeType } from 'hono/utils/mime'

/** The first bytes of a file, as many as tell a picture, a binary file or text. */
export const signatureLength = 512

const plainText = 'text/plain; charset=utf-8'

/** Pictures are told by their bytes, whatever their name says; other files by their name. */
export function mediaTypeOf(name: string, firstBytes: Uint8Array): string {
  const bytes = Buffer.from(firstBytes.buffer, firstBytes.byteOffset, firstBytes.byteLength)
  const picture = pictureTypeOf(bytes)
  if (picture) return picture
  const isText = !bytes.includes(0)
  const named = getMimeType(name)
  // The ending .ts means a film to some and a program to the people here.
  if (named === 'video/mp2t' && isText) return plainText
  return named ?? moreTypes[endingOf(name)] ?? (isText ? plainText : 'application/octet-stream')
}

function pictureTypeOf(bytes: Buffer): string | null {
  const start = bytes.toString('latin1', 0, 12)
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (/^GIF8[79]a/.test(start)) return 'image/gif'
  return /^RIFF[^]{4}WEBP$/.test(start) ? 'image/webp' : null
}

const moreTypes: Record<string, string> = {
  cjs: 'text/javascript; charset=utf-8',
  flac: 'audio/flac',
  heic: 'image/heic',
  heif: 'image/heif',
  m4a: 'audio/mp4',
  m4v: 'video/mp4',
  mkv: 'video/x-matroska',
  mov: 'video/quicktime',
  ogg: 'audio/ogg',
  wav: 'audio/wav',
}

function endingOf(name: string): string {
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase()
}
