import type { Handoff } from '../../sessions/drafts/composer-input-store'
import { findMainChat } from '../../sessions/drafts/content-place'
import { handToChat } from '../../sessions/drafts/hand-to-chat'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'

/** `projectId`: for a folder that no project knows. */
export function handToNewSession(directory: string, handoff: Handoff, projectId?: string): void {
  openNewSessionDraft({
    selectedProjectId: projectId,
    directoryOverride: directory,
    preserveDirectoryOverride: true,
    initialPrompt: handoff,
  })
}

/** Asked at the press: while the details are read the window may go on to another session. */
export function aimAtCurrentSession(): (handoff: Handoff) => void {
  const chat = findMainChat()
  return (handoff) => handToChat(chat, handoff)
}
