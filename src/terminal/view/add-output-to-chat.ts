import { leavePanelForChatInput } from '../../sessions/chat-scope'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { TerminalTab } from '../sessions/terminal-store'

type Selection = { text: string; startLine: number; endLine: number }

/** The next message takes the output along. */
export function addOutputToChat({ label, terminalId }: TerminalTab, { text, startLine, endLine }: Selection): void {
  const directory = getChatDirectory()
  if (!directory) return
  const target = { directory, sessionKey: useSessionUiStore.getState().currentSessionId ?? 'draft' }
  const output = { fileLabel: label, terminalId: terminalId ?? '', startLine, endLine, code: text }
  useContextDraftsStore.getState().addDraft(target, { source: 'terminal', language: '', text: '', ...output })
  leavePanelForChatInput(directory)
}
