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
  if (view.state.readOnly || !openSearchPanel(view)) return false
  // Where nothing is to be found yet, that is written first.
  return getSearchQuery(view.state).search === '' || focusReplaceField(view)
}
