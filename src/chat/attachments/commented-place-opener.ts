import { isPathWithin, resolvePath } from '../../lib/paths'
import type { ContextDraftTarget } from '../../sessions/drafts/context-drafts-store'
import { useShownCommentStore } from '../../sessions/drafts/shown-comment-store'
import { useUIStore } from '../../shell/ui-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'

/** The way back to the lines that a comment is about; undefined where it isn't about a file. */
export function commentedPlaceOpener({ directory }: ContextDraftTarget, draft: InlineCommentDraft): (() => void) | undefined {
  const { source, fileLabel, startLine, id, text } = draft
  const { openContextDiff, openContextFile, openContextFileAtLine } = useUIStore.getState()
  const path = resolvePath(directory, fileLabel)
  const openLine = () => openContextFileAtLine(directory, path, startLine)
  const ways: Partial<Record<InlineCommentDraft['source'], () => void>> = {
    // The changes are those of the chat's folder.
    diff: isPathWithin(path, directory) ? () => openContextDiff(directory, path) : openLine,
    file: openLine,
    'file-quote': () => openContextFile(directory, path),
  }
  const open = ways[source]
  return open && (() => {
    // A bare quote has no card.
    if (text.trim()) useShownCommentStore.setState({ id })
    open()
  })
}
