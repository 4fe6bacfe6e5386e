/*
 * Turns a piece of terminal output into a context draft for the main composer, then leaves the
 * panel for the chat input.
 */
import { leavePanelForChatInput } from '../../sessions/chat-scope'
import { findMainComposer } from '../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import type { TerminalTab } from '../sessions/terminal-store'

type Selection = { text: string; startLine: number; endLine: number }

/** The next message takes the output along. */
export function addOutputToChat({ label, terminalId }: TerminalTab, { text, startLine, endLine }: Selection): void {
  const { contextTarget } = findMainComposer()
  // With no directory there is no draft, and the panel stays as it is.
  if (!contextTarget.directory) return
  // The printed text goes into code; the tab's label takes the place of a file's name.
  const output = { fileLabel: label, terminalId: terminalId ?? '', startLine, endLine, code: text }
  useContextDraftsStore.getState().addDraft(contextTarget, { source: 'terminal', language: '', text: '', ...output })
  leavePanelForChatInput(contextTarget.directory)
}
