import { decodeAddress } from '../../lib/decode-address'
import { isPathWithin, resolvePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import { runtimeFetch } from '../../runtime/request'
import type { Query } from '../../runtime/server-address'

// Pictures that are read by the application instead of by an element: in the editor's web view, and for pages without a network.
// All of them come as data URLs, which load anywhere.

/** In bytes. */
const largestImage = 25 * 1024 * 1024

/** Of the workspace, without asking for a grant. */
export async function loadWorkspaceImage(source: string, directory: string, signal?: AbortSignal): Promise<string> {
  signal?.throwIfAborted()
  const path = resolvePath(directory, pathOf(source))
  if (!directory || !pathOf(source) || !isPathWithin(path, directory)) throw new Error('Image path is outside the active workspace')
  const { isFile, size } = await getRuntimeApis()!.files!.statFile!(path, { directory, optional: true })
  signal?.throwIfAborted()
  if (!isFile) throw new Error('Image path is not a file')
  if (size > largestImage) throw new Error('Image is too large')
  return loadRawImage({ path, directory }, signal)
}

export async function loadRawImage(query: Query, signal?: AbortSignal): Promise<string> {
  const response = await runtimeFetch('/api/fs/raw', { query, signal })
  if (!response.ok) throw new Error(`Unable to load image (${response.status})`)
  const type = (response.headers.get('content-type') ?? '').split(';')[0]?.trim().toLowerCase() ?? ''
  if (Number(response.headers.get('content-length') ?? 0) > largestImage) throw new Error('Image is too large')
  const bytes = new Uint8Array(await response.arrayBuffer())
  await checkImage(bytes, type)
  signal?.throwIfAborted()
  return toDataUrl(new Blob([bytes], { type }))
}

/** Rejects for anything that is no picture, whatever it calls itself. */
export async function validateImageDataUrl(text: string): Promise<void> {
  const [, type, payload] = /^data:(image\/(?:png|jpeg|gif|webp));base64,(.*)$/is.exec(text) ?? []
  if (type === undefined || payload === undefined) throw new Error('Invalid image data URL')
  if (payload.length > Math.ceil((largestImage * 4) / 3) + 4) throw new Error('Image is too large')
  await checkImage(decodeBase64(payload), type.toLowerCase())
}

/** Whether an image has the type that it claims, by its first bytes. */
async function imageSignatureMatches(bytes: Uint8Array, type: string): Promise<boolean> {
  const start = String.fromCharCode(...bytes.subarray(0, 12))
  if (type === 'image/webp') return start.startsWith('RIFF') && start.endsWith('WEBP')
  return signatures[type]?.some((signature) => start.startsWith(signature)) ?? false
}

const signatures: Record<string, string[]> = {
  'image/png': ['\x89PNG\r\n\x1a\n'],
  'image/jpeg': ['\xff\xd8\xff'],
  'image/gif': ['GIF87a', 'GIF89a'],
}

async function checkImage(bytes: Uint8Array, type: string): Promise<void> {
  if (bytes.byteLength > largestImage) throw new Error('Image is too large')
  if (!(await imageSignatureMatches(bytes, type))) throw new Error('Image content does not match its type')
}

function decodeBase64(payload: string): Uint8Array {
  try {
    return Uint8Array.from(atob(payload), (character) => character.charCodeAt(0))
  } catch {
    throw new Error('Invalid image data URL')
  }
}

function toDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error('The image could not be read'))
    reader.readAsDataURL(blob)
  })
}

/** A source in a text is an address: "?", "#" and "%20" are not part of the file's name. */
function pathOf(source: string): string {
  return decodeAddress(source.replace(/^file:\/\/(?:\/(?=[a-z]:[\\/]))?/i, '').replace(/[?#].*$/s, ''))
}
