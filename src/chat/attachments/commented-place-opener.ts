import { isPathWithin, resolvePath } from '../../lib/paths'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import type { ContextDraftTarget } from '../../sessions/drafts/context-drafts-store'
import { useShownCommentStore } from '../../sessions/drafts/shown-comment-store'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'

/** The way back to the lines that a comment is about; undefined where it isn't about a file, and in a small window, which shows none. */
export function commentedPlaceOpener({ directory }: ContextDraftTarget, draft: InlineCommentDraft): (() => void) | undefined {
  if (!useContextSurfaceViews.getState().surfaces.file) return undefined
  const { source, fileLabel, startLine, id, text } = draft
  const { openContextDiff, openContextFile, openContextFileAtLine } = useUIStore.getState()
  const path = resolvePath(directory, fileLabel)
  // The panels on screen, also for a chat in the side panel.
  const panels = getChatDirectory() ?? directory
  const openLine = () => openContextFileAtLine(panels, path, startLine)
  const ways: Partial<Record<InlineCommentDraft['source'], () => void>> = {
    // The changes are those of the chat's folder.
    diff: isPathWithin(path, directory) ? () => openContextDiff(panels, path, directory) : openLine,
    file: openLine,
    'file-quote': () => openContextFile(panels, path),
  }
  const open = ways[source]
  return (
    open &&
    (() => {
      // A bare quote has no card.
      if (text.trim()) useShownCommentStore.setState({ id })
      open()
    })
  )
}
