import { openExternalLink } from '../../ui/external-link'

let itemOpener: ((url: string) => boolean) | undefined
let pageOpener: ((url: string, folder?: string) => boolean) | undefined

/** For a room that shows what lies behind some addresses itself. It answers whether it did. */
export function registerWebLinkOpener(opener: (url: string) => boolean): void {
  itemOpener = opener
}

/** For whoever can show any page. It is asked last. `folder`: where the chat works that names it, and "localhost" is. */
export function registerWebPageOpener(opener: (url: string, folder?: string) => boolean): void {
  pageOpener = opener
}

/** Opens an address of the web that a chat names: in this window where it can be shown there, else in the user's browser. */
export function openWebLink(url: string, folder?: string): void {
  if (!itemOpener?.(url) && !pageOpener?.(url, folder)) void openExternalLink(url)
}
