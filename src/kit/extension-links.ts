import { translateNow } from '../i18n/translate-now'
import { parseUrl } from '../lib/parse-url'
import { openWebLink } from '../markdown/links/open-web-link'
import { confirmQuestion } from '../ui/dialogs/confirm-question'

/** `origins`: those that the user lets it reach in any case. */
type LinkingExtension = { name: string; origins: readonly string[] }

const entered = new Map<string, LinkingExtension>()

/** Answers how to take it out again. */
export function enterLinkingExtension(id: string, extension: LinkingExtension): () => void {
  entered.set(id, extension)
  return () => void (entered.get(id) === extension && entered.delete(id))
}

/** An address can hold all that an extension has read, and the click that it waits for may be one on anything. */
export async function mayLeadTo(url: string, { name, origins }: LinkingExtension): Promise<boolean> {
  const address = parseUrl(url)
  if (!address) return false
  if (origins.includes(address.origin)) return true
  return confirmQuestion.ask({
    title: translateNow('contextPanel.plugin.leading.title', { host: address.host }),
    message: translateNow('contextPanel.plugin.leading.message', { name }),
    action: translateNow('common.open'),
  })
}

/** Opens the page of something that an extension has attached or linked. */
export async function openExtensionLink(url: string, extensionId: string): Promise<void> {
  if (await mayLeadTo(url, entered.get(extensionId) ?? { name: extensionId, origins: [] })) openWebLink(url)
}
