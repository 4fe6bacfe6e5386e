/*
 * Colours the text of a CodeMirror editor with tokens that arrive asynchronously. The view plugin
 * asks for them when it is created and again once typing has paused; an answer that still fits
 * becomes a set of decorations, sent to the state as an effect. The state field takes over that
 * set and moves it along with later edits, so the text keeps its colours until the next answer.
 */
import { type Extension, type Range, StateEffect, StateField, type Text } from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import type { ThemeRegistration } from 'shiki/core'
import { textOf } from '../../lib/editor-text'
import { requestHighlightTokens } from '../../markdown/code/highlight-client'
import { fontStyles, type TokenRun } from '../../markdown/code/highlight-protocol'

/** In milliseconds. */
const typingPause = 180

type WorkerHighlightingOptions = {
  /** As the highlighter calls it. */
  language: string
  themeName: string
  theme: ThemeRegistration
}

/** Colours an editor's text with the highlighter of the chat, shortly after each change. */
export function workerTokenHighlighting({ language, themeName, theme }: WorkerHighlightingOptions): Extension {
  const highlighter = ViewPlugin.fromClass(
    class {
      private timer: ReturnType<typeof setTimeout> | undefined
      /**
       * Number of the latest request. An answer whose number is no longer this one is dropped,
       * also after the view is destroyed.
       */
      private generation = 0

      constructor(private readonly view: EditorView) {
        void this.highlight()
      }

      update({ docChanged }: ViewUpdate): void {
        if (!docChanged) return
        clearTimeout(this.timer)
        this.timer = setTimeout(() => void this.highlight(), typingPause)
      }

      destroy(): void {
        clearTimeout(this.timer)
        this.generation += 1
      }

      private async highlight(): Promise<void> {
        const generation = (this.generation += 1)
        const { doc } = this.view.state
        const lines = await requestHighlightTokens(textOf(this.view.state), language, themeName, theme)
        // An edit raises the generation only when its pause is over. Until then, a changed length
        // shows that the answer belongs to older text, whose positions could lie past the end.
        if (!lines?.length || generation !== this.generation || this.view.state.doc.length !== doc.length) return
        this.view.dispatch({ effects: setMarks.of(createMarks(this.view.state.doc, lines)) })
      }
    },
  )
  return [marks, highlighter]
}

const setMarks = StateEffect.define<DecorationSet>()

const marks = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  // A new set already fits the text after this transaction and is taken unmapped; without one, the
  // old marks are shifted by the changes.
  update: (set, { changes, effects }) => effects.findLast((effect) => effect.is(setMarks))?.value ?? set.map(changes),
  provide: (field) => EditorView.decorations.from(field),
})

function createMarks(doc: Text, lines: readonly TokenRun[][]): DecorationSet {
  const ranges: Range<Decoration>[] = []
  // Asking the document for a line it doesn't have throws, so surplus lines of tokens are cut off.
  for (const [index, runs] of lines.slice(0, doc.lines).entries()) {
    const line = doc.line(index + 1)
    let from = line.from
    for (const [length, color, fontStyle] of runs) {
      if (length <= 0) continue
      // Tokens come as lengths, so positions are added up and clipped at the line's end: in a line
      // from 10 to 18, runs of 5 and 6 give 10–15 and 15–18. Runs without a look get no mark but
      // still move the position.
      const to = Math.min(from + length, line.to)
      if (to > from && (color || fontStyle)) ranges.push(markOf(color, fontStyle).range(from, to))
      from += length
    }
  }
  // The set expects its ranges sorted by position, which going through lines and runs in order
  // ensures.
  return Decoration.set(ranges)
}

/** One for each look, whatever the number of texts and tokens. */
const knownMarks = new Map<string, Decoration>()

function markOf(color: string, fontStyle: number): Decoration {
  const key = `${color}|${fontStyle}`
  const known = knownMarks.get(key)
  if (known) return known
  const style = [
    color && `color:${color};`,
    fontStyle & fontStyles.italic && 'font-style:italic;',
    fontStyle & fontStyles.bold && 'font-weight:bold;',
    fontStyle & fontStyles.underline && 'text-decoration:underline;',
  ]
  const mark = Decoration.mark({ attributes: { style: style.filter(Boolean).join('') } })
  knownMarks.set(key, mark)
  return mark
}
