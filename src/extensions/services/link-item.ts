import type { LinkedWork } from '../../contract/sessions'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { updateSessionMetadata } from '../../sessions/metadata/session-metadata'
import { toast } from '../../ui/toast'
import { ExtensionHostError, type ExtensionItem } from '../frames/frame-messages'

/** From then on lists of sessions show what this one is about. */
export async function linkExtensionItem({ id, title, url, kind }: ExtensionItem, sessionId: string | null, directory: string | null): Promise<void> {
  if (!directory) throw new ExtensionHostError('HOST_REJECTED', 'Open a project first.')
  if (!sessionId) throw new ExtensionHostError('NO_SESSION', 'No open session.')
  // Of no certain message: it stays when some of them are taken back.
  const work: LinkedWork = { kind: kind ?? 'issue', label: id, title, messageID: '' }
  try {
    await updateSessionMetadata(sessionId, directory, (metadata) => {
      const morvalen = isRecord(metadata.morvalen) ? metadata.morvalen : {}
      const linkedWork = isRecord(morvalen.linkedWork) ? morvalen.linkedWork : {}
      return { ...metadata, morvalen: { ...morvalen, linkedWork: { ...linkedWork, [url]: work } } }
    })
  } catch (error) {
    toast.failure(translateNow('contextPanel.plugin.sessionLink.failed'), error)
    throw new ExtensionHostError('HOST_REJECTED', 'Could not link that item.')
  }
  toast.success(translateNow('contextPanel.plugin.sessionLink.linked', { title }))
}
