import { isOnlyOnServer } from '../../runtime/opencode/sent-files'

/** The file as a base64 data: address of the given type, whatever the browser takes it for. */
export function readFileAsDataUrl(file: Blob, mimeType: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => {
      const url = typeof reader.result === 'string' ? reader.result : ''
      const comma = url.indexOf(',')
      resolve(comma < 0 ? url : `data:${mimeType};base64${url.slice(comma)}`)
    }
    reader.onerror = () => reject(reader.error ?? new Error('Failed to read file'))
    reader.onabort = () => reject(new Error('File read aborted'))
    reader.readAsDataURL(file)
  })
}

/** The size of what a base64 data: address holds, and of a file of a prompt that only the server has; 0 for every other address. */
export function dataUrlByteSize(url: string): number {
  if (isOnlyOnServer(url)) return Number(url.split('=').at(-1))
  const comma = url.indexOf(',')
  if (!url.startsWith('data:') || comma < 0 || !url.slice(0, comma).toLowerCase().endsWith(';base64')) return 0
  const payload = url.slice(comma + 1)
  const padding = payload.endsWith('==') ? 2 : payload.endsWith('=') ? 1 : 0
  return Math.max(0, Math.floor((payload.length * 3) / 4) - padding)
}
