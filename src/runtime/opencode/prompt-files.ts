// Attachments in forms that models can read.

/** `url` is a data: address. */
export type FileToSend = { mime: string; filename: string; url: string }
/**
 * No MIME type travels beside the address, so a changed type has to be written into the data:
 * address itself.
 */
export type PromptFile = { uri: string; name: string }

/**
 * Types outside `text/` that are sent as plain text. `application/octet-stream` is among them, so
 * a file with just this general type goes out as text as well.
 */
const textLikeTypes = new Set([
  'application/json',
  'application/xml',
  'application/javascript',
  'application/typescript',
  'application/x-yaml',
  'application/yaml',
  'application/toml',
  'application/x-sh',
  'application/x-shellscript',
  'application/octet-stream',
  'image/svg+xml',
])

export async function toPromptFile(file: FileToSend): Promise<PromptFile> {
  const { url, filename } = await normalizeFilePart(file)
  return { uri: url, name: filename }
}

export async function normalizeFilePart(file: FileToSend): Promise<FileToSend> {
  if (isHeicMime(file.mime)) return convertHeicToJpeg(file)
  if (!shouldNormalizeToTextPlain(file.mime)) return file
  // Just the type before the first `;` or `,` is replaced: `data:text/markdown;charset=utf-8,a`
  // becomes `data:text/plain;charset=utf-8,a`. An address of another scheme stays as it is, though
  // `mime` changes.
  return { ...file, mime: 'text/plain', url: file.url.replace(/^data:[^;,]*(?=[^,]*,)/i, 'data:text/plain') }
}

function shouldNormalizeToTextPlain(mime: string | undefined): boolean {
  const type = mime?.toLowerCase() ?? ''
  return (type.startsWith('text/') && type !== 'text/plain') || textLikeTypes.has(type)
}

function isHeicMime(mime: string | undefined): boolean {
  return /^image\/hei[cf]$/i.test(mime ?? '')
}

/** A photo that can't be converted is sent as it is. */
async function convertHeicToJpeg(file: FileToSend): Promise<FileToSend> {
  try {
    const comma = file.url.indexOf(',')
    // Without a comma there is no data to decode, and the decoder isn't loaded.
    if (comma < 0) return file
    // The decoder is large and few people attach such photos.
    const { heicTo } = await import('heic-to/csp')
    // `atob` yields one character per byte. It throws on data that isn't base64, and the `catch`
    // then returns the original.
    const bytes = Uint8Array.from(atob(file.url.slice(comma + 1)), (character) => character.charCodeAt(0))
    const jpeg = await heicTo({ blob: new Blob([bytes], { type: file.mime }), type: 'image/jpeg', quality: 0.9 })
    return { mime: 'image/jpeg', filename: file.filename.replace(/\.hei[cf]$/i, '.jpg'), url: await readAsDataUrl(jpeg) }
  } catch (error) {
    console.error('Failed to convert HEIC to JPEG:', error)
    return file
  }
}

/**
 * A read error rejects, which `convertHeicToJpeg` treats like a failed conversion.
 */
function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}
