import { useMcpConfigStore } from '../../../config/catalogues/mcp-config-store'
import type { McpServerDraft } from '../../../config/catalogues/mcp-servers'
import { isSameContent } from '../../../sync/same-content'
import { draftName } from '../kit/editing/drafts'
import { askBeforeUnload } from '../kit/editing/item-edits'
import { newMcpDraft } from './mcp-drafts'

/** By which the unsaved changes of a server are known. */
export const mcpEditsOf = (directory: string | null, name: string) => ['mcp', directory, name]

/** Goes on with the one that was begun. */
export function startMcpDraft(): void {
  const { mcpDraft, setMcpDraft, setSelectedMcp } = useMcpConfigStore.getState()
  if (!mcpDraft) setMcpDraft(newMcpDraft(''))
  setSelectedMcp(draftName)
}

export function editMcpDraft(changes: Partial<McpServerDraft>): void {
  const { mcpDraft, setMcpDraft } = useMcpConfigStore.getState()
  if (mcpDraft) setMcpDraft({ ...mcpDraft, ...changes })
}

export function isMcpDraftBegun(draft: Partial<McpServerDraft> | null): boolean {
  return draft !== null && !isSameContent(draft, newMcpDraft(''))
}

/** A draft in which nothing was written goes when another server is chosen. */
export function chooseMcpServer(name: string): void {
  const { mcpDraft, setMcpDraft, setSelectedMcp } = useMcpConfigStore.getState()
  if (name !== draftName && !isMcpDraftBegun(mcpDraft)) setMcpDraft(null)
  setSelectedMcp(name)
}

export function discardMcpDraft(): void {
  const { setMcpDraft, setSelectedMcp } = useMcpConfigStore.getState()
  setMcpDraft(null)
  setSelectedMcp(null)
}

askBeforeUnload(() => isMcpDraftBegun(useMcpConfigStore.getState().mcpDraft))
