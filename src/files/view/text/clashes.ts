/*
 * Draws the lines from the disk above the user's own and carries out the choice between them.
 * `showClashes` sends the clashes by an effect to `clashesField`, which turns them into widgets
 * and line marks and moves these along with later edits. A button leads to `decide`, which looks
 * the clash up anew and dispatches the change and the decision in one transaction. The update
 * listener passes each decision to `file.settle`, also when undo or redo brings it back.
 */
import { invertedEffects } from '@codemirror/commands'
import { type Extension, type Range, StateEffect, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, WidgetType } from '@codemirror/view'
import type { TranslationKey } from '../../../i18n/translate'
import { translateNow } from '../../../i18n/translate-now'
import { focusForKeys } from '../../../ui/finger-at-work'
import type { Clash } from '../../../kit/files/merge-texts'
import type { Decision, OpenFile } from '../../../kit/files/open-file'
import { createChoiceRow } from './choice-row'

// Lines that were changed here and on the disk: the others' above the user's own, until one of them is chosen.

const mostLines = 200
const mostLetters = 20_000

type Kept = 'mine' | 'theirs' | 'both'

class TheirLines extends WidgetType {
  constructor(
    private readonly file: OpenFile,
    private readonly lines: string,
  ) {
    super()
  }

  /**
   * Equal lines let the editor keep the element it has drawn. The position need not match, as it
   * is asked for on each click.
   */
  override eq(other: TheirLines): boolean {
    return other.lines === this.lines
  }

  override toDOM(view: EditorView): HTMLElement {
    const box = document.createElement('div')
    const choice = (label: TranslationKey, keep: Kept) => {
      return { label: translateNow(label), choose: () => decide(this.file, view, view.posAtDOM(box), keep) }
    }
    // Empty lines mean that the text is gone on the disk. Keeping both would then equal keeping
    // one's own, so only two buttons are offered.
    const row = createChoiceRow([
      choice('filesView.clash.keepMine', 'mine'),
      ...(this.lines
        ? [choice('filesView.clash.takeTheirs', 'theirs'), choice('filesView.conflict.keepBoth', 'both')]
        : [choice('filesView.clash.remove', 'theirs')]),
    ])
    const title = document.createElement('span')
    title.textContent = translateNow(this.lines ? 'filesView.clash.onDisk' : 'filesView.clash.goneOnDisk')
    row.prepend(title)
    const text = document.createElement('div')
    text.className = 'mv-clash-lines mv-conflict-incoming'
    text.textContent = shorten(this.lines)
    box.append(row, text)
    return box
  }

  override ignoreEvent(): boolean {
    return true
  }
}

/** Somebody may have indented every line of a long file, and the browser lays out all that is in the page. */
function shorten(lines: string): string {
  const shown = lines.split('\n', mostLines).join('\n').slice(0, mostLetters)
  // A lost final line break is no cut: 200 lines that each end in one give 201 parts, and joining
  // the first 200 drops a single character.
  return shown.length + 1 < lines.length ? `${shown}\n…` : lines
}

function decide(file: OpenFile, view: EditorView, place: number, keep: Kept): void {
  // Neighbours may share an offset: with clashes at 0–10 and 10–20, place 10 fits both. The widget
  // stands at the start of its clash, so the last match is the right one.
  const clash = file.findClashes().findLast(({ from, to }) => from <= place && place <= to)
  focusForKeys(view)
  if (!clash) return
  const { from, to, theirs } = clash
  // At the end of the document the user's last line may lack its break. Keeping both of 'b' and
  // 'c' then gives 'b\nc' instead of 'bc'.
  const isLineOpen = to > from && view.state.sliceDoc(to - 1, to) !== '\n'
  const changes = keep === 'theirs' ? { from, to, insert: theirs } : { from: to, insert: isLineOpen ? `\n${theirs}` : theirs }
  // Asked for before the dispatch, while the offsets of the clash still fit the text.
  const decision = file.decisionOn(clash)
  view.dispatch({
    ...(keep !== 'mine' && { changes }),
    ...(keep === 'theirs' && { selection: { anchor: from } }),
    effects: decision ? setDecision.of(decision) : [],
    userEvent: 'input.resolve',
  })
}

const setDecision = StateEffect.define<Decision>()

/** Whoever undoes a decision is asked again: their older text would else be saved over what others wrote. */
function decisions(file: OpenFile): Extension {
  return [
    invertedEffects.of(({ effects }) =>
      effects.flatMap((effect) => {
        // The history keeps this swapped effect beside the change. Undoing applies it, and redoing
        // swaps it once more into the original.
        if (!effect.is(setDecision)) return []
        const { before, after } = effect.value
        return setDecision.of({ ...effect.value, before: after, after: before })
      }),
    ),
    EditorView.updateListener.of(({ transactions }) => {
      for (const effect of transactions.flatMap(({ effects }) => effects)) if (effect.is(setDecision)) file.settle(effect.value)
    }),
  ]
}

const setClashes = StateEffect.define<{ file: OpenFile; clashes: readonly Clash[] }>()

const clashesField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(shown, { changes, effects, state: { doc } }) {
    const found = effects.findLast((effect) => effect.is(setClashes))?.value
    // Without new clashes the marks only move with the text: five letters typed above shift them
    // by five.
    if (!found) return shown.map(changes)
    const ranges: Range<Decoration>[] = []
    for (const { from, to, theirs } of found.clashes) {
      ranges.push(Decoration.widget({ widget: new TheirLines(found.file, theirs), block: true, side: -1 }).range(from))
      // Steps from line start to line start. Where the user has no lines, `from` equals `to`, and
      // only the widget is added.
      for (let start = from; start < to; start = doc.lineAt(start).to + 1) {
        ranges.push(Decoration.line({ class: 'mv-conflict-current' }).range(start))
      }
    }
    return Decoration.set(ranges, true)
  },
  provide: (field) => EditorView.decorations.from(field),
})

export const clashChoices = (file: OpenFile): Extension => [clashesField, decisions(file)]

/** Answers whether it could: the editor may have yet to show the text that they are found in. */
export function showClashes(view: EditorView, file: OpenFile): boolean {
  const clashes = file.findClashes()
  // The offsets count in the store's text, so in a shorter document they could lie behind its end.
  if (view.state.doc.length !== file.store.getState().text.length) return false
  view.dispatch({ effects: setClashes.of({ file, clashes }) })
  return true
}
