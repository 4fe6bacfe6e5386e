import { selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import type { ContentPlace } from '../../../sessions/drafts/content-place'
import { useComposerText } from './composer-texts'
import { useQuotes } from './message-quotes'

/** Wakes its view with the first letter and with the last, not in between. */
export function useHasContent(place: ContentPlace): boolean {
  const { identity } = place
  // Looking into a text of megabytes would copy it with every key.
  const hasText = useComposerText(identity, ({ text }) => text.length > 100_000 || /\S/.test(text))
  const hasAttachments = useComposerInputStore((state) => selectAttachedFiles(state, identity).length > 0)
  const hasQuotes = useQuotes(place).length > 0
  return hasText || hasAttachments || hasQuotes
}
