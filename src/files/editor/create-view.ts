import { history } from '@codemirror/commands'
import { syntaxHighlighting } from '@codemirror/language'
import { Compartment, EditorState, type Extension, type StateEffect } from '@codemirror/state'
import { drawSelection, EditorView, gutters, highlightSpecialChars, keymap, type ViewUpdate } from '@codemirror/view'
import { keepCaret } from '../../kit/editor/keep-caret'
import { rememberText } from '../../lib/editor-text'
import { readHostText } from '../../runtime/host-globals'
import { isWebKit } from '../../runtime/platform'
import { codeColors } from './code-colors'
import { indentation } from './indentation'
import { lineEnds, textKeys } from './line-ends'
import { type OwnerCommands, ownerCommands } from './owner-commands'
import { indentingTab } from './tab-key'
import { completeHistoryStep, typedLines } from './typed-lines'
import { historyKeys } from '../../kit/editor/history-keys'

/** What can change while an editor lives. Each part is replaced by itself, so that nothing else is lost. */
const slots = {
  lineNumbers: new Compartment(),
  vim: new Compartment(),
  editing: new Compartment(),
  host: new Compartment(),
  highlightedLines: new Compartment(),
  blockWidgets: new Compartment(),
  search: new Compartment(),
}

export type EditorParts = Record<keyof typeof slots, Extension>

/** While lines far away are drawn, WebKit finds the text too short for a moment, and would scroll back from them. */
const steadyHeight = EditorView.contentAttributes.of((view) => ({ style: `min-height: max(100%, ${view.contentHeight}px)` }))

/** With room beside the caret, a line is in sight from its first letter again after a look at the end of a long one. */
const roomBesideCaret = EditorView.coveredMargins.of(({ contentDOM, scrollDOM }) => {
  return { elt: contentDOM, left: scrollDOM.getBoundingClientRect().left + contentDOM.offsetLeft + 48 }
})

type Handlers = { onUpdate: (update: ViewUpdate) => void; commands: OwnerCommands }

export function createView(text: string, parts: EditorParts, { onUpdate, commands }: Handlers): EditorView {
  const nonce = document.querySelector<HTMLMetaElement>('meta[name="csp-nonce"]')?.content || readHostText('__MORVALEN_CSP_NONCE__')
  const view = new EditorView({
    doc: text,
    dispatchTransactions: (transactions, view) => {
      const rest = transactions.length > 0 ? completeHistoryStep(transactions.at(-1)!) : null
      view.update(rest ? [...transactions, rest] : transactions)
    },
    extensions: [
      nonce ? EditorView.cspNonce.of(nonce) : [],
      lineEnds,
      gutters({ fixed: true }),
      slots.lineNumbers.of(parts.lineNumbers),
      history(),
      typedLines,
      indentation,
      slots.vim.of(parts.vim),
      indentingTab(),
      keymap.of([...textKeys, ...historyKeys]),
      EditorState.allowMultipleSelections.of(true),
      drawSelection(),
      isWebKit ? steadyHeight : [],
      roomBesideCaret,
      keepCaret,
      // Direction marks would show code in another order than it runs.
      highlightSpecialChars({ addSpecialChars: /[\u202a-\u202e\u2066-\u2069]/ }),
      EditorView.updateListener.of(onUpdate),
      ownerCommands.of(commands),
      slots.editing.of(parts.editing),
      slots.host.of(parts.host),
      slots.highlightedLines.of(parts.highlightedLines),
      slots.blockWidgets.of(parts.blockWidgets),
      slots.search.of(parts.search),
      syntaxHighlighting(codeColors),
    ],
  })
  rememberText(view.state.doc, text)
  return view
}

/** Puts what differs into the editor, in one step. */
export function replaceParts(view: EditorView, last: EditorParts, next: EditorParts): void {
  const effects: StateEffect<unknown>[] = []
  for (const name of Object.keys(slots) as (keyof EditorParts)[]) {
    if (last[name] !== next[name]) effects.push(slots[name].reconfigure(next[name]))
  }
  if (effects.length > 0) view.dispatch({ effects })
}
