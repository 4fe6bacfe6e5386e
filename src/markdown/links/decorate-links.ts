/*
 * Marks web links once, swaps hosts listed in wildcardHosts for their replacement, and puts a
 * preview button after those that lead to this machine.
 */
import { wildcardHosts } from '../../lib/wildcard-hosts'
import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'
import { createActionButton } from '../decorate-buttons'
import type { MarkdownDecorationContext } from '../decoration-context'

/** Links to pages of this machine get a button that shows them inside the application. */
export function decorateLinks(container: Element, { labels, onPreviewLoopback }: MarkdownDecorationContext): void {
  const links = container.querySelectorAll<HTMLAnchorElement>('a[href]:not([data-md-link-decorated], [data-morvalen-file-link="true"])')
  for (const link of links) {
    const address = link.getAttribute('href') ?? ''
    if (!/^https?:\/\//i.test(address)) continue
    // Set before anything is added, so a later pass over the same container adds no second button.
    link.setAttribute('data-md-link-decorated', 'true')
    // Compared before the host changes, because that rewrites the address but not the text.
    if (link.textContent === address) link.setAttribute('dir', 'ltr')
    const host = wildcardHosts[link.hostname]
    // The loopback check and the button below read the new host through link.href.
    if (host) link.hostname = host
    if (!onPreviewLoopback || !isLoopbackUrl(link.href)) continue
    const button = createActionButton('preview-loopback', labels.previewLabel, 'browser')
    button.setAttribute('data-md-url', link.href)
    button.title = labels.previewTitle
    link.after(button)
  }
}
