import { type EditorState, type Extension, type Range, RangeSet, StateEffect, StateField } from '@codemirror/state'
import { type EditorView, gutter, GutterMarker } from '@codemirror/view'
import '../view.css'
import { pressBesideText } from './press-beside-text'

/** "deleted": lines are gone behind this one; "deletedAbove": before the first one. */
type GitLineMark = 'added' | 'modified' | 'deleted' | 'deletedAbove'

/** What a patch without context changes in the lines of the newer text, counted from 1. */
export function readGitLineMarks(patch: string): Map<number, GitLineMark> {
  const marks = new Map<number, GitLineMark>()
  // A file that git doesn't know yet is new as a whole, and that is no news for any of its lines.
  if (/^--- \/dev\/null$/m.test(patch)) return marks
  for (const [, removed = '1', start, added = '1'] of patch.matchAll(/^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/gm)) {
    const line = Number(start)
    if (Number(added) === 0 && !marks.has(Math.max(1, line))) marks.set(Math.max(1, line), line === 0 ? 'deletedAbove' : 'deleted')
    for (let index = 0; index < Number(added); index++) marks.set(line + index, Number(removed) === 0 ? 'added' : 'modified')
  }
  return marks
}

class ChangeMarker extends GutterMarker {
  constructor(private readonly mark: GitLineMark) {
    super()
  }

  override eq(other: ChangeMarker): boolean {
    return other.mark === this.mark
  }

  override toDOM(): HTMLElement {
    const bar = document.createElement('span')
    bar.className = 'mv-git-mark'
    bar.dataset.mark = this.mark
    return bar
  }
}

const setMarks = StateEffect.define<RangeSet<GutterMarker>>()

/** The marks stay with their lines while somebody writes. */
const marksField = StateField.define<RangeSet<GutterMarker>>({
  create: () => RangeSet.empty,
  update(marks, { changes, effects }) {
    const replaced = effects.findLast((effect) => effect.is(setMarks))
    return replaced ? replaced.value : marks.map(changes)
  },
})

/** Tells in the margin which lines differ from those in git. */
export const gitGutter: Extension = [
  marksField,
  gutter({
    class: 'mv-git-gutter',
    markers: ({ state }) => state.field(marksField),
    initialSpacer: () => new ChangeMarker('added'),
    domEventHandlers: { mousedown: pressBesideText },
  }),
]

export function showGitLineMarks(view: EditorView, marks: ReadonlyMap<number, GitLineMark>): void {
  if (view.state.field(marksField, false)) view.dispatch({ effects: setMarks.of(placeMarks(view.state, marks)) })
}

function placeMarks({ doc }: EditorState, marks: ReadonlyMap<number, GitLineMark>): RangeSet<GutterMarker> {
  const ranges: Range<GutterMarker>[] = []
  for (const [line, mark] of marks) if (line <= doc.lines) ranges.push(new ChangeMarker(mark).range(doc.line(line).from))
  return RangeSet.of(ranges, true)
}
