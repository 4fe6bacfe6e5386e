import { translateNow } from '../../../i18n/translate-now'
import { renderMarkdownSync } from '../../../markdown/parsing/markdown-html'
import { renderedMarkdownHtmlToPlainText } from '../../../markdown/selection-to-markdown'
import { copyRichTextToClipboard, copyTextToClipboard } from '../../../runtime/clipboard'
import { getApiBaseUrl } from '../../../runtime/endpoint'
import { isWebRuntime } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import { tellWhenRefused } from '../../../ui/copy-text'
import { toast } from '../../../ui/toast'
import { buildMessageLink } from '../message-link'

/** Formatted where formatting can be pasted, and as markdown or bare text elsewhere. Answers whether it is copied. */
export function copyMessageAsRichText(markdown: string): Promise<boolean> {
  const html = renderMarkdownSync(markdown)
  const plainText = useUIStore.getState().copyMessagesAsPlainText ? renderedMarkdownHtmlToPlainText(html, document) : undefined
  return tellWhenRefused(copyRichTextToClipboard(markdown, html, { plainText }))
}

/** In a browser the link is one that a browser can open. */
export async function copyMessageLink(sessionId: string, messageId: string): Promise<void> {
  const origin = isWebRuntime() ? new URL(getApiBaseUrl() || '/', location.href).origin : undefined
  const { ok } = await copyTextToClipboard(buildMessageLink(sessionId, messageId, origin))
  if (ok) toast.success(translateNow('chat.messageBody.toast.linkCopied'))
  else toast.error(translateNow('chat.messageBody.toast.linkCopyFailed'))
}
