/*
 * Shows the author, the branches and the links of an item that a draft refers to. The kind of the
 * item steers everything: it names the picker to look up among the entered attachables, the way
 * the item's address is opened, and whether an extension gets the first chance to offer another
 * item.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { openExtensionItem } from '../../kit/extension-items'
import { openExtensionLink } from '../../kit/extension-links'
import type { ContextDraftTarget } from '../../sessions/drafts/context-drafts-store'
import { useAttachables } from '../../shell/chat/attachables'
import type { LinkedItem } from '../../sync/comment-draft-storage'
import { LinkButton } from '../../ui/link-button'
import { isWebAddress, WebLink } from '../tools/outputs/web-link'

/**
 * A guest item with the provider "x" looks for the picker "extension:x"; all kinds other than
 * guest and linear share "items".
 */
const pickerOf = (item: LinkedItem) =>
  item.kind === 'guest' ? `extension:${item.providerId}` : item.kind === 'linear' ? 'linear' : 'items'

/** An issue or pull request that the next message takes along: whose it is, and the ways to it and to others. */
export function LinkedItemDetails({ item, target }: { item: LinkedItem; target: ContextDraftTarget }) {
  const { t } = useI18n()
  // Undefined as long as no attachable with that id is entered, and then the button for another
  // item is not drawn.
  const picker = useAttachables((entered) => entered.find(({ id }) => id === pickerOf(item)))
  // Linear items are given neither author nor branches here, so both parts are skipped for them.
  const { author, branches } = item.kind === 'linear' ? {} : item
  const attachAnother = () => {
    const { directory, sessionKey } = target
    // The target marks a chat without a session by the key "draft", which becomes null here. For a
    // guest item openExtensionItem is tried first, and the picker opens only if that returns
    // something falsy.
    const chat = { directory, sessionId: sessionKey === 'draft' ? null : sessionKey }
    // An extension may show the item itself among the others.
    if (item.kind !== 'guest' || !openExtensionItem(item, chat)) picker?.choose(target)
  }
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-meta text-muted-foreground">
      {author && <bdi>{author}</bdi>}
      {branches && (
        <span dir="ltr" className="min-w-0 font-mono wrap-anywhere">
          {branches.head} → {branches.base}
        </span>
      )}
      {item.kind === 'guest' && (
        <LinkButton onClick={() => void openExtensionLink(item.url, item.providerId)}>{t('chat.chatInput.linked.open')}</LinkButton>
      )}
      {item.kind !== 'guest' && isWebAddress(item.url) && (
        <WebLink href={item.url} className="rounded-sm text-primary underline-offset-4 hover:underline active:text-foreground">
          {t('chat.chatInput.linked.open')}
        </WebLink>
      )}
      {picker && <LinkButton onClick={attachAnother}>{t('chat.chatInput.linked.attachAnother')}</LinkButton>}
    </div>
  )
}
