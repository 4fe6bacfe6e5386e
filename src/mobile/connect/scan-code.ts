/*
 * Asks for the camera, scans one QR code and turns every outcome, even a thrown error, into a
 * Scan, so callers need no catch.
 */
import { isRecord } from '../../lib/is-record'
import { callPhone } from '../../runtime/phone-plugins'

export type Scan =
  | { kind: 'read'; text: string }
  /** The user has closed the camera. */
  | { kind: 'cancelled' }
  | { kind: 'forbidden' }
  | { kind: 'failed' }

/** Reads the code that a server shows, with the camera of the phone. */
export async function scanCode(): Promise<Scan> {
  try {
    const permission = await callPhone('BarcodeScanner', 'requestPermissions')
    const camera = isRecord(permission) ? permission.camera : undefined
    // An answer that doesn't mention the camera is no refusal: the scan is tried anyway.
    if (camera !== undefined && camera !== 'granted' && camera !== 'limited') return { kind: 'forbidden' }
    const answer = await callPhone('BarcodeScanner', 'scan', { formats: ['QR_CODE'] })
    const [code] = isRecord(answer) && Array.isArray(answer.barcodes) ? (answer.barcodes as { rawValue?: string; displayValue?: string }[]) : []
    // An empty rawValue falls through to displayValue. Blank text counts as cancelled.
    const text = (code?.rawValue || code?.displayValue || '').trim()
    return text ? { kind: 'read', text } : { kind: 'cancelled' }
  } catch {
    return { kind: 'failed' }
  }
}
