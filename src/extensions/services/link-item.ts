/*
 * Records in a session's metadata that it is about an item of an extension, and tells the user
 * with a toast whether that worked. `linkExtensionItem` merges the entry made by `linkedWorkOf`
 * into what the session already holds; other code can use that entry alone.
 */
import type { MorvalenMetadata } from '../../contract/sessions'
import { translateNow } from '../../i18n/translate-now'
import { readMorvalenMetadata, withMorvalenMetadata } from '../../sync/morvalen-metadata'
import { updateSessionMetadata } from '../../sessions/metadata/session-metadata'
import { toast } from '../../ui/toast'
import { ExtensionHostError, type ExtensionItem } from '../frames/frame-messages'

/** Of no certain message: it stays when some of them are taken back. */
export function linkedWorkOf(
  guestId: string,
  { id, title, url, kind = 'issue', data }: ExtensionItem,
): NonNullable<MorvalenMetadata['linkedWork']> {
  // The address is the key, so linking the same address again replaces its entry, even one of
  // another extension.
  return { [url]: { kind, label: id, title, messageID: '', extensionId: guestId, data } }
}

/** From then on lists of sessions show what this one is about. */
export async function linkExtensionItem(
  guestId: string,
  item: ExtensionItem,
  sessionId: string | null,
  directory: string | null,
): Promise<void> {
  if (!directory) throw new ExtensionHostError('HOST_REJECTED', 'Open a project first.')
  if (!sessionId) throw new ExtensionHostError('NO_SESSION', 'No open session.')
  try {
    // The links are read from the metadata handed to the callback and spread first, so earlier
    // ones stay.
    await updateSessionMetadata(sessionId, directory, (metadata) => {
      return withMorvalenMetadata(metadata, {
        linkedWork: { ...readMorvalenMetadata({ metadata }).linkedWork, ...linkedWorkOf(guestId, item) },
      })
    })
  } catch (error) {
    // The user gets the cause in the toast, the extension only a general refusal.
    toast.failure(translateNow('contextPanel.plugin.sessionLink.failed'), error)
    throw new ExtensionHostError('HOST_REJECTED', 'Could not link that item.')
  }
  toast.success(translateNow('contextPanel.plugin.sessionLink.linked', { title: item.title }))
}
