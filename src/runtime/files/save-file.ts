import { downloadBlob } from '../../lib/download-blob'
import { callPhone } from '../phone-plugins'
import { isPhoneShell } from '../platform'

/** Lets the user keep a file. A browser downloads it; a phone asks where it shall go, and rejects when it can't take it. */
export async function saveFile(content: Blob, name: string): Promise<void> {
  if (!isPhoneShell()) return downloadBlob(content, name)
  const data = await toBase64(content)
  await callPhone('FileExport', 'save', { name, mediaType: content.type || 'application/octet-stream', data })
}

async function toBase64(content: Blob): Promise<string> {
  const reader = new FileReader()
  const address = await new Promise<string>((resolve, reject) => {
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(content)
  })
  return address.slice(address.indexOf(',') + 1)
}
