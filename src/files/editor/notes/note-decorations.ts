import { syntaxTree } from '@codemirror/language'
import type { EditorState, Range } from '@codemirror/state'
import { Decoration, type DecorationSet, type EditorView, ViewPlugin, WidgetType } from '@codemirror/view'
import type { SyntaxNodeRef } from '@lezer/common'

/** Signs that only say how the text around them looks. */
const signs = new Set(['HeaderMark', 'EmphasisMark', 'CodeMark', 'StrikethroughMark', 'LinkMark', 'URL', 'QuoteMark'])

class Bullet extends WidgetType {
  override eq(): boolean {
    return true
  }

  override toDOM(): HTMLElement {
    const bullet = document.createElement('span')
    bullet.className = 'cm-note-bullet'
    bullet.textContent = '•'
    return bullet
  }
}

const hidden = Decoration.replace({})
const bullet = Decoration.replace({ widget: new Bullet() })
const inlineCode = Decoration.mark({ class: 'cm-note-inline-code' })

/** Shows markdown nearly as it will be read. `editedLines` keep their signs; they are counted from 1. */
export function decorateNote(state: EditorState, visibleRanges: readonly { from: number; to: number }[], editedLines: ReadonlySet<number>) {
  const { doc } = state
  const drawn: Range<Decoration>[] = []
  /** By the start of the line. The innermost construct comes last, and stays. */
  const lineClasses = new Map<number, string>()
  const markLines = (from: number, to: number, className: string) => {
    for (let line = doc.lineAt(from); ; line = doc.line(line.number + 1)) {
      lineClasses.set(line.from, className)
      if (line.to >= to || line.number === doc.lines) return
    }
  }

  const enter = (node: SyntaxNodeRef): boolean | void => {
    const { name, from, to } = node
    const level = /^ATXHeading(\d)$/.exec(name)?.[1]
    if (level) lineClasses.set(doc.lineAt(from).from, `cm-note-h${Math.min(Number(level), 4)}`)
    else if (name === 'FencedCode') {
      markLines(from, to, 'cm-note-codeblock')
      return false
    } else if (name === 'Blockquote') markLines(from, to, 'cm-note-quote')
    else if (name === 'InlineCode') drawn.push(inlineCode.range(from, to))
    else if (from < to && !editedLines.has(doc.lineAt(from).number)) {
      if (name === 'ListMark' && /^[-*+]$/.test(state.sliceDoc(from, to))) drawn.push(bullet.range(from, to))
      else if (signs.has(name) && isHidden(node)) {
        const takesSpace = (name === 'HeaderMark' || name === 'QuoteMark') && state.sliceDoc(to, to + 1) === ' '
        drawn.push(hidden.range(from, takesSpace ? to + 1 : to))
      }
    }
  }
  for (const { from, to } of visibleRanges) syntaxTree(state).iterate({ from, to, enter })
  for (const [from, className] of lineClasses) drawn.push(Decoration.line({ class: className }).range(from))
  return Decoration.set(drawn, true)
}

function isHidden({ name, node: { parent } }: SyntaxNodeRef): boolean {
  // Of a link the text is enough. Everywhere else the address is all there is.
  if (name === 'URL') return parent?.name === 'Link'
  if (name === 'LinkMark') return parent?.name !== 'LinkReference'
  return name !== 'HeaderMark' || parent?.name.startsWith('ATXHeading') === true
}

function readEditedLines({ hasFocus, state: { doc, selection } }: EditorView): Set<number> {
  const lines = new Set<number>()
  for (const { from, to } of hasFocus ? selection.ranges : []) {
    for (let line = doc.lineAt(from).number; line <= doc.lineAt(to).number; line++) lines.add(line)
  }
  return lines
}

/** In milliseconds. So long a second click may follow, and mean the word that the first one was on. */
const doubleClickTime = 500

/** Signs that came up at a press would push the text away from the mouse, which then selected something else. They wait for its end. */
class NoteDecorations {
  decorations: DecorationSet
  private editedLines: ReadonlySet<number>
  private isMouseAtWork = false
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly view: EditorView) {
    this.editedLines = readEditedLines(view)
    this.decorations = decorateNote(view.state, view.visibleRanges, this.editedLines)
  }

  update({ docChanged }: { docChanged: boolean }): void {
    const { view } = this
    if (docChanged) this.isMouseAtWork = false
    if (!this.isMouseAtWork) this.editedLines = readEditedLines(view)
    this.decorations = decorateNote(view.state, view.visibleRanges, this.editedLines)
  }

  press(): void {
    clearTimeout(this.timer)
    this.isMouseAtWork = true
    document.addEventListener('mouseup', this.release, { once: true })
  }

  private readonly release = () => {
    this.timer = setTimeout(this.showSigns, doubleClickTime)
  }

  /** Keys go by the signs: the end of a line is behind those that close it. */
  readonly showSigns = () => {
    if (!this.isMouseAtWork) return
    this.isMouseAtWork = false
    this.view.dispatch({})
  }

  destroy(): void {
    clearTimeout(this.timer)
    document.removeEventListener('mouseup', this.release)
  }
}

export const noteDecorations = ViewPlugin.fromClass(NoteDecorations, {
  decorations: ({ decorations }) => decorations,
  eventObservers: {
    mousedown(event) {
      if (event.button === 0) this.press()
    },
    keydown() {
      this.showSigns()
    },
  },
})
