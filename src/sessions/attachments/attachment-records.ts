import type { AttachedFile } from './attached-file'
import { attachmentBaseMimeType, attachmentExtension, isOfficeDocumentName } from '../../lib/prompt/attachment-types'
import { pause } from '../../lib/pause'
import { decodeText } from '../../runtime/files/decode-text'
import { ServerCallError } from '../../runtime/call-server'
import { readSentFile } from '../../runtime/opencode/sent-files'
import { captureRuntime } from '../../runtime/runtime-guard'
import { newAttachmentId } from '../drafts/composer-input-store'
import { nameOnceConverted } from './add-attached-file'
import { readFileAsDataUrl } from './data-url'

// Turns a file into what models can read. A file that is not accepted gives nothing; the converters load when first needed.

export type PreparedFile = { file: File; mimeType: string }

/** What is sent as it is, by extension. */
const nativeTypes = new Map(
  Object.entries({
    gif: 'image/gif',
    jpeg: 'image/jpeg',
    jpg: 'image/jpeg',
    pdf: 'application/pdf',
    png: 'image/png',
    webp: 'image/webp',
  }),
)
const textTypes = /^text\/|\+(?:json|xml)$|^application\/(?:json|xml|(?:x-)?(?:toml|yaml))$/

async function resolveAttachmentMimeType(file: File): Promise<string | undefined> {
  const type = attachmentBaseMimeType(file)
  if ([...nativeTypes.values()].includes(type)) return type
  const byName = !type || type === 'application/octet-stream' ? nativeTypes.get(attachmentExtension(file.name)) : undefined
  return byName ?? (textTypes.test(type) || (await looksLikeText(file)) ? 'text/plain' : undefined)
}

async function looksLikeText(file: File): Promise<boolean> {
  const bytes = new Uint8Array(await file.slice(0, 4096).arrayBuffer())
  // Each second byte of a text in UTF-16 is zero, but its beginning says what it is.
  if ((bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff)) return true
  const controls = bytes.filter((byte) => byte < 9 || (byte > 13 && byte < 32))
  return !controls.includes(0) && (bytes.length === 0 || controls.length / bytes.length <= 0.3)
}

export async function prepareAttachmentFile(file: File): Promise<PreparedFile | undefined> {
  const extension = attachmentExtension(file.name)
  if (/^image\/hei[cf]$/.test(attachmentBaseMimeType(file)) || /^hei[cf]$/.test(extension)) {
    const photo = await convertHeicAttachment(file)
    return photo && { file: photo, mimeType: 'image/jpeg' }
  }
  if (extension === 'har' || extension === 'ipynb') {
    const { convertTextAttachment } = await import('./conversions/text-attachments')
    const text = await convertTextAttachment(file, extension)
    return text && { file: text, mimeType: 'text/plain' }
  }
  const mimeType = await resolveAttachmentMimeType(file)
  if (!mimeType) return undefined
  return { file: mimeType === 'text/plain' ? await readableText(file) : file, mimeType }
}

/** Models read UTF-8 only, which spreadsheets on Windows don't write. */
async function readableText(file: File): Promise<File> {
  const { content, isUtf8 } = await decodeText(await file.arrayBuffer())
  return isUtf8 ? file : new File([content], file.name, { type: file.type })
}

async function convertHeicAttachment(file: File): Promise<File | undefined> {
  try {
    // This build of the converter evaluates no text as code, which the page's policy forbids.
    const { heicTo } = await import('heic-to/csp')
    const photo = await heicTo({ blob: file, type: 'image/jpeg', quality: 0.9 })
    return new File([photo], nameOnceConverted(file), { type: 'image/jpeg' })
  } catch (error) {
    console.warn('Failed to convert HEIC attachment to JPEG', error)
    return undefined
  }
}

/** An office document becomes its text and the images that this cites, under names that are not taken. */
async function prepareAttachmentFiles(file: File, takenNames: readonly string[] = []): Promise<PreparedFile[] | undefined> {
  if (!isOfficeDocumentName(file.name)) {
    const prepared = await prepareAttachmentFile(file)
    return prepared && [prepared]
  }
  const { extractDocumentAttachments } = await import('./conversions/office-documents')
  const document = await extractDocumentAttachments(file, takenNames)
  if (!document) return undefined
  const images = await Promise.all(document.images.map(prepareAttachmentFile))
  const areImages = images.every((image): image is PreparedFile => image?.mimeType.startsWith('image/') === true)
  return areImages ? [{ file: document.textFile, mimeType: 'text/plain' }, ...images] : undefined
}

/** Fails when the file cannot be read, or a document is unsafe. */
export async function createAttachmentRecords(input: File, takenNames: readonly string[] = []): Promise<AttachedFile[] | undefined> {
  const prepared = await prepareAttachmentFiles(input, takenNames)
  if (!prepared?.length) return undefined
  const ofDocument = prepared.length > 1 ? { sourceDocumentId: newAttachmentId() } : {}
  const records: AttachedFile[] = []
  for (const { file, mimeType } of prepared) {
    const dataUrl = await readFileAsDataUrl(file, mimeType)
    if (!dataUrl) return undefined
    records.push({ id: newAttachmentId(), file, dataUrl, mimeType, filename: file.name, size: file.size, source: 'local', ...ofDocument })
  }
  return records
}

/** In milliseconds. */
const untilNextTry = 1_000

/** Only its server can say that the file is gone. A message keeps it however often the line breaks. */
async function fetchSentFile(url: string): Promise<Blob> {
  const runtime = captureRuntime()
  for (;;) {
    try {
      return await readSentFile(url)
    } catch (error) {
      if (error instanceof ServerCallError && error.status === 404) throw error
    }
    do await pause(untilNextTry)
    while (!runtime.isCurrent())
  }
}

/** A file of an earlier prompt goes out again as it was. */
export async function takeSentFile({ isConverting: _isConverting, ...chip }: AttachedFile): Promise<AttachedFile> {
  const { dataUrl, filename, mimeType } = chip
  const file = new File([await fetchSentFile(dataUrl)], filename, { type: mimeType })
  return { ...chip, file, size: file.size, dataUrl: await readFileAsDataUrl(file, mimeType) }
}
