/*
 * Goes once over the web links of a container, marks them, and puts a preview button after those
 * that lead to this machine.
 */
import { isLoopbackUrl } from '../shell/preview-urls'
import { createMarkdownIcon, setButtonLabel } from './decorate-buttons'
import type { MarkdownDecorationContext } from './decoration-context'

/** Links to pages of this machine get a button that shows them inside the application. */
export function decorateLinks(container: Element, { labels, onPreviewLoopback }: MarkdownDecorationContext): void {
  for (const link of container.querySelectorAll('a[href]:not([data-md-link-decorated], [data-morvalen-file-link="true"])')) {
    const address = link.getAttribute('href') ?? ''
    // Relative addresses, anchors and other schemes such as mailto: stay unmarked.
    if (!/^https?:\/\//i.test(address)) continue
    link.setAttribute('data-md-link-decorated', 'true')
    if (link.textContent === address) link.setAttribute('dir', 'ltr')
    // The link is marked by now, so a later run passes it over even if onPreviewLoopback has been
    // supplied since.
    if (!onPreviewLoopback || !isLoopbackUrl(address)) continue
    const button = document.createElement('button')
    button.type = 'button'
    button.setAttribute('data-md-action', 'preview-loopback')
    button.setAttribute('data-md-url', address)
    setButtonLabel(button, labels.previewLabel)
    // Has to follow setButtonLabel, which writes its text to both title and aria-label; this
    // replaces the title and leaves the spoken name.
    button.setAttribute('title', labels.previewTitle)
    button.append(createMarkdownIcon('browser'))
    link.after(button)
  }
}
