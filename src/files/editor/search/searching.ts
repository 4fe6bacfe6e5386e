import { findNext, getSearchQuery, gotoLine, openSearchPanel, search, searchKeymap } from '@codemirror/search'
import type { Extension } from '@codemirror/state'
import { type EditorView, keymap } from '@codemirror/view'
import { findNextMatch, findPreviousMatch } from './find-match'
import { createSearchPanel, focusReplaceField } from './search-panel'

/** What is typed is what is found: a backslash stands for itself. */
export const searching: Extension = [
  search({ top: true, literal: true, createPanel: createSearchPanel }),
  keymap.of([{ win: 'Ctrl-h', linux: 'Ctrl-h', mac: 'Cmd-Alt-f', run: openReplacing, scope: 'editor search-panel' }]),
  keymap.of(
    searchKeymap
      // Going to a line has a box of its own.
      .filter(({ run }) => run !== gotoLine)
      .map((binding) => (binding.run === findNext ? { ...binding, run: findNextMatch, shift: findPreviousMatch } : binding)),
  ),
]

function openReplacing(view: EditorView): boolean {
  const wasSearching = !view.hasFocus
  if (view.state.readOnly || !openSearchPanel(view)) return false
  const { search } = getSearchQuery(view.state)
  const { from, to } = view.state.selection.main
  const isGiven = search !== '' && (wasSearching || view.state.sliceDoc(from, to) === search)
  // What is to be found is written first, also where an earlier search has left something.
  return !isGiven || focusReplaceField(view)
}
