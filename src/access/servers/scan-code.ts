import { isRecord } from '../../lib/is-record'
import { callPhone } from '../../runtime/phone-plugins'
import { isConnectLink } from './add-server'

export type Scan =
  | { kind: 'read'; text: string }
  /** The user has closed the camera. */
  | { kind: 'cancelled' }
  | { kind: 'forbidden' }
  /** A code for something else. */
  | { kind: 'strange' }
  | { kind: 'failed' }

/** Reads the code that a server shows, with the camera of the phone. */
export async function scanCode(): Promise<Scan> {
  try {
    const permission = await callPhone('BarcodeScanner', 'requestPermissions')
    const camera = isRecord(permission) ? permission.camera : undefined
    if (camera !== undefined && camera !== 'granted' && camera !== 'limited') return { kind: 'forbidden' }
    const answer = await callPhone('BarcodeScanner', 'scan', { formats: ['QR_CODE'] })
    const [code] =
      isRecord(answer) && Array.isArray(answer.barcodes) ? (answer.barcodes as { rawValue?: string; displayValue?: string }[]) : []
    const text = (code?.rawValue || code?.displayValue || '').trim()
    if (!text) return { kind: 'cancelled' }
    return isConnectLink(text) || /^https?:\/\//i.test(text) ? { kind: 'read', text } : { kind: 'strange' }
  } catch {
    return { kind: 'failed' }
  }
}
