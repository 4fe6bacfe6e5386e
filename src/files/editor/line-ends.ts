import { cursorCharRight, cursorGroupRight, cursorSyntaxRight, defaultKeymap } from '@codemirror/commands'
import { type ChangeSpec, EditorSelection, EditorState, type Extension, type Text } from '@codemirror/state'
import { type Command, EditorView, type KeyBinding } from '@codemirror/view'
import { isFromOutside } from './outside-text'

/**
 * Lines end with a line feed. A file that mixes its line ends has carriage returns before some of them, which stay as they are: the
 * cursor never stands behind one, and it goes with its line feed.
 */
export const lineEnds: Extension = [
  EditorState.lineSeparator.of('\n'),
  EditorView.clipboardOutputFilter.of((text) => text.replace(/\r$/gm, '')),
  EditorView.clipboardInputFilter.of((text) => text.replace(/\r\n?/g, '\n')),
  EditorState.transactionFilter.of((transaction) => {
    if ((!transaction.selection && !transaction.docChanged) || isFromOutside(transaction)) return transaction
    const { changes, newDoc, newSelection, startState } = transaction
    const left: ChangeSpec[] = []
    changes.iterChangedRanges((from, to, place) => {
      if (to === from) return
      const isLineFeedNext = newDoc.sliceString(place, place + 1) === '\n'
      const isReturnGone = transaction.isUserEvent('delete.forward') && startState.sliceDoc(from, to) === '\r'
      if (isReturnGone && isLineFeedNext) left.push({ from: place, to: place + 1 })
      const wasLineEnd = startState.doc.lineAt(from).to === from
      if (wasLineEnd && !isLineFeedNext && newDoc.sliceString(place - 1, place) === '\r') left.push({ from: place - 1, to: place })
    })
    if (left.length > 0) return [transaction, { changes: left, sequential: true }]

    const ranges = newSelection.ranges.map(({ anchor, head, goalColumn }, index) => {
      const leadsOn = isSteppingRight && head < newDoc.length && startState.selection.ranges[index]?.head === head - 1
      const next = isBehindReturn(newDoc, head) ? (leadsOn ? head + 1 : head - 1) : head
      return EditorSelection.range(anchor === head ? next : isBehindReturn(newDoc, anchor) ? anchor - 1 : anchor, next, goalColumn)
    })
    const selection = EditorSelection.create(ranges, newSelection.mainIndex)
    return selection.eq(newSelection) ? transaction : [transaction, { selection, sequential: true }]
  }),
]

const stepsRight = new Set<Command | undefined>([cursorCharRight, cursorGroupRight, cursorSyntaxRight])

/**
 * The usual keys. Only a step to the right leads from before a carriage return into the next line: whatever else would stand behind it
 * means the end of the line.
 */
export const textKeys: KeyBinding[] = defaultKeymap.map((binding) =>
  stepsRight.has(binding.run) ? { ...binding, run: stepRight(binding.run!), shift: stepRight(binding.shift!) } : binding,
)

let isSteppingRight = false

function stepRight(step: Command): Command {
  return (view) => {
    isSteppingRight = true
    try {
      return step(view)
    } finally {
      isSteppingRight = false
    }
  }
}

function isBehindReturn(doc: Text, position: number): boolean {
  return doc.sliceString(position - 1, position) === '\r' && doc.lineAt(position).to === position
}
