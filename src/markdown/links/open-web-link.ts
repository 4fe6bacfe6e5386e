import { openExternalLink } from '../../ui/external-link'

let itemOpener: ((url: string) => boolean) | undefined
let pageOpener: ((url: string) => boolean) | undefined

/** For a room that shows what lies behind some addresses itself. It answers whether it did. */
export function registerWebLinkOpener(opener: (url: string) => boolean): void {
  itemOpener = opener
}

/** For whoever can show any page. It is asked last. */
export function registerWebPageOpener(opener: (url: string) => boolean): void {
  pageOpener = opener
}

/** Opens an address of the web that a chat names: in this window where it can be shown there, else in the user's browser. */
export function openWebLink(url: string): void {
  if (!itemOpener?.(url) && !pageOpener?.(url)) void openExternalLink(url)
}
