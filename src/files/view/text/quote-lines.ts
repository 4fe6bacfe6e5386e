/*
 * Turns the main selection of an editor into a draft for the chat, with its path, lines and
 * language, and then moves the focus to the chat input. False means that nothing was added, so a
 * key handler can let the key go on.
 */
import type { EditorView } from '@codemirror/view'
import { getLanguageForPath } from '../../../lib/languages'
import { relativePath } from '../../../lib/paths'
import { focusChatInput } from '../../../sessions/chat-scope'
import { findMainComposer } from '../../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../../sessions/drafts/context-drafts-store'
import { selectedLines } from './selected-lines'

/** Takes what is selected in a file into the next message of the chat. Answers whether anything is. */
export function quoteSelectedLines({ state }: EditorView, path: string, workspace: string): boolean {
  const { contextTarget } = findMainComposer()
  const { from, to, empty } = state.selection.main
  const code = state.sliceDoc(from, to)
  // A selection of nothing but blanks counts as none.
  if (empty || !code.trim() || !contextTarget.directory) return false
  const { start: startLine, end: endLine } = selectedLines(state)
  useContextDraftsStore.getState().addDraft(contextTarget, {
    source: 'file',
    fileLabel: relativePath(path, workspace),
    startLine,
    endLine,
    code: code.replace(/\n$/, ''),
    language: getLanguageForPath(path) ?? '',
    text: '',
  })
  focusChatInput()
  return true
}
