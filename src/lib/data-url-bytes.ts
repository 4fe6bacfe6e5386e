/** What a data: address holds. Null for any other address, and for one that can't be decoded. */
export function dataUrlToBytes(url: string): Uint8Array<ArrayBuffer> | null {
  const comma = url.indexOf(',')
  if (!url.startsWith('data:') || comma < 0) return null
  const data = url.slice(comma + 1)
  try {
    if (!url.slice(0, comma).endsWith(';base64')) return new TextEncoder().encode(decodeURIComponent(data))
    const binary = atob(data)
    const bytes = new Uint8Array(binary.length)
    for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
    return bytes
  } catch {
    return null
  }
}
