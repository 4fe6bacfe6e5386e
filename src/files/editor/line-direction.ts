import type { Extension } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, MatchDecorator, ViewPlugin, type ViewUpdate } from '@codemirror/view'

const ownDirection = Decoration.line({ attributes: { dir: 'auto' } })

/** Without a letter a line runs like code. */
const withLetters = new MatchDecorator({
  regexp: /^.*?\p{L}/gu,
  decorate(add, place, _to, _match, { state }) {
    const { from } = state.doc.lineAt(place)
    add(from, from, ownDirection)
  },
})

class OwnDirections {
  lines: DecorationSet

  constructor(view: EditorView) {
    this.lines = withLetters.createDeco(view)
  }

  update(update: ViewUpdate): void {
    this.lines = withLetters.updateDeco(update, this.lines)
  }
}

/** For prose: each line runs as its first letter does. */
export const lineDirection: Extension = [
  EditorView.perLineTextDirection.of(true),
  ViewPlugin.fromClass(OwnDirections, { decorations: ({ lines }) => lines }),
]
