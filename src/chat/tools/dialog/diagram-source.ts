/*
 * Turns the address of a diagram into its text, or into the key of a message that says why there
 * is none. Local files are read through the runtime, the other accepted protocols with a plain
 * fetch.
 */
import type { TranslationKey } from '../../../i18n/translate'
import { runtimeFetch } from '../../../runtime/request'

export type DiagramSource = { source: string } | { errorKey: TranslationKey }

/** Never rejects. */
export async function loadDiagramSource(url: string): Promise<DiagramSource> {
  if (!url) return { errorKey: 'chat.toolOutputDialog.mermaid.missingSource' }
  try {
    const address = new URL(url, location.origin)
    const isFile = address.protocol === 'file:'
    if (!isFile && !/^(?:https?|data):$/.test(address.protocol)) return { errorKey: 'chat.toolOutputDialog.mermaid.unsupportedUrlProtocol' }
    const path = isFile ? decodeURIComponent(address.pathname).replace(/^\/(?=[a-z]:)/i, '') : undefined
    if (path === '/') return { errorKey: 'chat.toolOutputDialog.mermaid.invalidLocalPath' }
    const response = await (path ? runtimeFetch('/api/fs/raw', { query: { path } }) : fetch(address))
    if (response.ok) return { source: await response.text() }
  } catch {
    // The failure is told below, like a refusal.
  }
  return { errorKey: 'chat.toolOutputDialog.mermaid.loadFailed' }
}
