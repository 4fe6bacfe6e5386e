import { EditorSelection, EditorState, type Extension, type Text, type TransactionSpec } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { isFromOutside } from './outside-text'

/**
 * Lines end with a line feed. A file that mixes its line ends has carriage returns before some of them, which stay as they are: nobody
 * sees them, so the cursor never stands behind one, and it goes with its line feed.
 */
export const lineEnds: Extension = [
  EditorState.lineSeparator.of('\n'),
  EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, '\n')),
  EditorState.transactionFilter.of((transaction) => {
    if ((!transaction.selection && !transaction.docChanged) || isFromOutside(transaction)) return transaction
    const { changes, docChanged, newDoc, newSelection, startState } = transaction
    const left: TransactionSpec[] = []
    changes.iterChangedRanges((from, to, newFrom, newTo) => {
      const wasLineEnd = to > from && startState.doc.lineAt(from).to === from
      if (wasLineEnd && newFrom === newTo && newDoc.sliceString(newFrom - 1, newFrom) === '\r' && newDoc.lineAt(newFrom).to !== newFrom) {
        left.push({ changes: { from: newFrom - 1, to: newFrom } })
      }
    })
    if (left.length > 0) return [transaction, ...left.map((spec) => ({ ...spec, sequential: true }))]

    const ranges = newSelection.ranges.map(({ anchor, head, goalColumn }, index) => {
      // From before the carriage return the next step leads into the next line.
      const cameFrom = docChanged ? -1 : startState.selection.ranges[index]?.head
      const next = isBehindReturn(newDoc, head) ? (cameFrom === head - 1 && head < newDoc.length ? head + 1 : head - 1) : head
      return EditorSelection.range(anchor === head ? next : isBehindReturn(newDoc, anchor) ? anchor - 1 : anchor, next, goalColumn)
    })
    const selection = EditorSelection.create(ranges, newSelection.mainIndex)
    return selection.eq(newSelection) ? transaction : [transaction, { selection, sequential: true }]
  }),
]

function isBehindReturn(doc: Text, position: number): boolean {
  return doc.sliceString(position - 1, position) === '\r' && doc.lineAt(position).to === position
}
