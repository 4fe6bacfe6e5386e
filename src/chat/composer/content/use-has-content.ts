import { useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import type { ContentPlace } from './composer-content'
import { useComposerText } from './composer-texts'
import { selectAttachments } from './stored-attachments'

/** Wakes its view with the first letter and with the last, not in between. */
export function useHasContent({ identity, contextTarget }: ContentPlace): boolean {
  // Looking into a text of megabytes would copy it with every key.
  const hasText = useComposerText(identity, ({ text }) => text.length > 100_000 || /\S/.test(text))
  const hasAttachments = useComposerInputStore((state) => selectAttachments(state, identity).length > 0)
  const hasDrafts = useContextDraftsStore((state) => state.getDrafts(contextTarget).length > 0)
  return hasText || hasAttachments || hasDrafts
}
