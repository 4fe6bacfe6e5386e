import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'
import { createActionButton } from '../decorate-buttons'
import type { MarkdownDecorationContext } from '../decoration-context'

/** Links to pages of this machine get a button that shows them inside the application. */
export function decorateLinks(container: Element, { labels, onPreviewLoopback }: MarkdownDecorationContext): void {
  for (const link of container.querySelectorAll('a[href]:not([data-md-link-decorated], [data-morvalen-file-link="true"])')) {
    const address = link.getAttribute('href') ?? ''
    if (!/^https?:\/\//i.test(address)) continue
    link.setAttribute('data-md-link-decorated', 'true')
    if (link.textContent === address) link.setAttribute('dir', 'ltr')
    if (!onPreviewLoopback || !isLoopbackUrl(address)) continue
    const button = createActionButton('preview-loopback', labels.previewLabel, 'browser')
    button.setAttribute('data-md-url', address)
    button.title = labels.previewTitle
    link.after(button)
  }
}
