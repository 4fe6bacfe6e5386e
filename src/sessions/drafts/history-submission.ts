import { isAbsolutePath, toFileUrl } from '../../lib/paths'
import type { AttachedFile } from '../attachments/attached-file'
import type { HistoryAttachment, HistorySubmission } from './prompt-history'

/** A prompt as the history keeps it. */
export function toHistorySubmission(text: string, attachments: readonly AttachedFile[] = []): HistorySubmission {
  const references = attachments.map(({ id: key, dataUrl, serverPath, vscodePath, filename, mimeType, size }): HistoryAttachment => {
    const file = { key, filename, mimeType, size }
    // A document that the text names is read anew, and not taken from what it was turned into.
    const address = isAbsolutePath(serverPath) ? toFileUrl(serverPath!) : dataUrl
    if (address.startsWith('data:')) return { ...file, source: 'sent', reference: '' }
    return { ...file, source: vscodePath ? 'vscode-file' : 'file-url', reference: vscodePath ?? address }
  })
  const isFirst = ({ source, reference }: HistoryAttachment, index: number) =>
    source === 'sent' || references.findIndex((other) => other.reference === reference) === index
  return { text, attachments: references.filter(isFirst), submittedAt: Date.now() }
}
