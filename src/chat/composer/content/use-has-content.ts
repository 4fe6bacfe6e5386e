import { selectAttachedFiles, useComposerInputStore } from '../../../sessions/drafts/composer-input-store'
import type { ContentPlace } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { useComposerText } from './composer-texts'

/** Wakes its view with the first letter and with the last, not in between. */
export function useHasContent({ identity, contextTarget }: ContentPlace): boolean {
  // Looking into a text of megabytes would copy it with every key.
  const hasText = useComposerText(identity, ({ text }) => text.length > 100_000 || /\S/.test(text))
  const hasAttachments = useComposerInputStore((state) => selectAttachedFiles(state, identity).length > 0)
  const hasDrafts = useContextDraftsStore((state) => state.getDrafts(contextTarget).length > 0)
  return hasText || hasAttachments || hasDrafts
}
