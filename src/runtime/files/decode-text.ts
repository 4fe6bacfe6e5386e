import { decodeDamaged } from '../../lib/decode-damaged'
import { decodeUtf8 } from './long-texts'

/** Keeps the byte order mark: saving must not change the file's first bytes. */
export async function decodeText(bytes: ArrayBuffer): Promise<{ content: string; isUtf8: boolean }> {
  try {
    return { content: await decodeUtf8(bytes), isUtf8: true }
  } catch {
    return { content: decodeOtherText(bytes), isUtf8: false }
  }
}

/** So that it can at least be read. */
function decodeOtherText(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes)
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  return decodeDamaged(bytes)
}
