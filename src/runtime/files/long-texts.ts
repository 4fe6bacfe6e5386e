// A text of many megabytes takes seconds to turn into bytes, and the window must go on meanwhile.

/** In characters, or bytes. */
const pieceLength = 512 * 1024

export async function encodeText(text: string): Promise<Blob> {
  const encoder = new TextEncoder()
  const pieces: Uint8Array<ArrayBuffer>[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    if (start > 0) await letOthersGoOn()
    end = start + pieceLength
    // Both halves of a letter stay together.
    if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end += 1
    pieces.push(encoder.encode(text.slice(start, end)))
  }
  return new Blob(pieces)
}

/** Keeps the byte order mark, which the browser's own decoding drops. Fails where the bytes are no UTF-8. */
export async function decodeUtf8(bytes: ArrayBuffer): Promise<string> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true, fatal: true })
  let text = ''
  for (let start = 0; start < bytes.byteLength; start += pieceLength) {
    if (start > 0) await letOthersGoOn()
    text += decoder.decode(new Uint8Array(bytes, start, Math.min(pieceLength, bytes.byteLength - start)), { stream: true })
  }
  return text + decoder.decode()
}

/** Unlike those of a clock, such tasks come at once also while nobody sees the page. */
function letOthersGoOn(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}
