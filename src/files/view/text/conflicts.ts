import { type EditorState, type Extension, type Range, StateField, type Text } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view'
import { translateNow } from '../../../i18n/translate-now'
import { focusForKeys } from '../../../ui/finger-at-work'
import { createChoiceRow } from './choice-row'

type Lines = { from: number; to: number }
/** What git wrote where it could not decide. Lines are counted from 1; `to` is the first one behind. */
export type Conflict = Lines & { current: Lines; incoming: Lines }

export function findConflicts(doc: Text): Conflict[] {
  const conflicts: Conflict[] = []
  let [begin, currentEnd, middle, line] = [0, 0, 0, 0]
  for (const lineText of doc.iterLines()) {
    line += 1
    const text = lineText.endsWith('\r') ? lineText.slice(0, -1) : lineText
    if (/^<{7}(?: |$)/.test(text)) [begin, currentEnd, middle] = [line, 0, 0]
    // Some want to see in between what both sides began with.
    else if (begin && !middle && /^\|{7}(?: |$)/.test(text)) currentEnd = line
    else if (begin && !middle && text === '=======') [currentEnd, middle] = [currentEnd || line, line]
    // A heading of a document looks the same: nobody can tell where one side ends, and half of it would go with the other.
    else if (middle && (text === '=======' || /^\|{7}(?: |$)/.test(text))) begin = middle = 0
    else if (middle && /^>{7}(?: |$)/.test(text)) {
      const incoming = { from: middle + 1, to: line }
      conflicts.push({ from: begin, to: line + 1, current: { from: begin + 1, to: currentEnd }, incoming })
      ;[begin, currentEnd, middle] = [0, 0, 0]
    }
  }
  return conflicts
}

type Side = 'current' | 'incoming'
const choices: readonly { name: 'keepCurrent' | 'keepIncoming' | 'keepBoth'; sides: readonly Side[] }[] = [
  { name: 'keepCurrent', sides: ['current'] },
  { name: 'keepIncoming', sides: ['incoming'] },
  { name: 'keepBoth', sides: ['current', 'incoming'] },
]

class ChoiceWidget extends WidgetType {
  override eq(): boolean {
    return true
  }

  override toDOM(view: EditorView): HTMLElement {
    const row = createChoiceRow(choices.map(({ name, sides }) => {
      return { label: translateNow(`filesView.conflict.${name}`), choose: () => resolveAt(view, view.posAtDOM(row), sides) }
    }))
    return row
  }

  override ignoreEvent(): boolean {
    return true
  }
}

function resolveAt(view: EditorView, place: number, sides: readonly Side[]): void {
  const { doc } = view.state
  const conflict = view.state.field(conflictsField).conflicts.find(({ from }) => doc.line(from).from >= place)
  if (!conflict) return
  // With the line breaks behind them, as an empty side leaves no line.
  const startOf = (line: number) => (line > doc.lines ? doc.length : doc.line(line).from)
  const insert = sides.map((side) => doc.sliceString(startOf(conflict[side].from), startOf(conflict[side].to))).join('')
  const from = startOf(conflict.from)
  view.dispatch({ changes: { from, to: startOf(conflict.to), insert }, selection: { anchor: from }, userEvent: 'input.resolve' })
  const next = view.state.field(conflictsField).conflicts.find((other) => other.from >= conflict.from)
  if (next) view.dispatch({ selection: { anchor: view.state.doc.line(next.from).from }, scrollIntoView: true })
  focusForKeys(view)
}

type Found = { conflicts: readonly Conflict[]; decorations: DecorationSet }

function find({ doc, readOnly }: EditorState): Found {
  const conflicts = findConflicts(doc)
  const ranges: Range<Decoration>[] = []
  const mark = (side: string, { from, to }: Lines) => {
    for (let line = from; line < to; line += 1) ranges.push(Decoration.line({ class: `mv-conflict-${side}` }).range(doc.line(line).from))
  }
  for (const { from, to, current, incoming } of conflicts) {
    if (!readOnly) ranges.push(Decoration.widget({ widget: new ChoiceWidget(), block: true, side: -1 }).range(doc.line(from).from))
    mark('current', { from, to: current.to })
    mark('incoming', { from: incoming.from, to })
  }
  return { conflicts, decorations: Decoration.set(ranges, true) }
}

const conflictsField = StateField.define<Found>({
  create: find,
  update(found, { docChanged, changes, state }) {
    if (!docChanged) return found
    // Few keys change these marks, so that the others need no look at the whole text.
    let isWorthALook = found.conflicts.length > 0
    changes.iterChanges((_from, _to, newFrom, _newTo, inserted) => {
      const { from } = state.doc.lineAt(newFrom)
      isWorthALook ||= inserted.lines > 1 || /^[<=>|]{7}$/.test(state.sliceDoc(from, from + 7))
    })
    return isWorthALook ? find(state) : found
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
})

/** Shows both sides of each conflict that git has left in the text, and lets the user choose. */
export const conflictChoices: Extension = conflictsField
