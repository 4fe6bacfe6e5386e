import { type Range, StateEffect, StateField } from '@codemirror/state'
import { Decoration, type DecorationSet, Direction, EditorView, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import { textOf } from '../../../lib/editor-text'
import type { ComposerLanguageContext } from '../editor-types'
import { collectHighlightRanges } from './collect-ranges'
import { onFenceLanguageLoaded } from './fence-languages'
import { widenToFences } from './fence-ranges'
import { mergeHighlightRanges } from './highlight-ranges'
import { MentionChipWidget } from './mention-chip-widget'
import { buildMentionChips } from './mention-chips'

export const setLanguageContext = StateEffect.define<ComposerLanguageContext | undefined>()
const redraw = StateEffect.define()

export const languageContextField = StateField.define<ComposerLanguageContext | undefined>({
  create: () => undefined,
  update: (context, { effects }) => effects.reduce((last, effect) => (effect.is(setLanguageContext) ? effect.value : last), context),
})

/** In a longer text a fence that began above what is in sight goes unnoticed. */
const longestSearchedForFences = 50_000

const ownDirection = Decoration.line({ attributes: { dir: 'auto' } })

/** In every language code runs from left to right, and the sign before a name belongs to it. */
const ownOrders = [
  { classes: /mv-prompt-(?:code|address|url)/, look: { attributes: { dir: 'ltr' }, bidiIsolate: Direction.LTR } },
  { classes: /mv-prompt-mention/, look: { attributes: { dir: 'auto' }, bidiIsolate: null } },
]

/** Styling and chips. They are drawn over the text and never change it. */
class PromptDecorations {
  styles: DecorationSet = Decoration.none
  chips: DecorationSet = Decoration.none
  private timer: ReturnType<typeof setTimeout> | undefined
  private readonly stopListening = onFenceLanguageLoaded(() => this.redrawSoon())

  constructor(private readonly view: EditorView) {
    this.drawStyles()
    this.drawChips()
  }

  update({ view, changes, docChanged, viewportChanged, selectionSet, transactions }: ViewUpdate): void {
    // An input method loses its place when the elements around it are replaced.
    if (view.composing) {
      this.styles = this.styles.map(changes)
      this.chips = this.chips.map(changes)
      return
    }
    const isAsked = transactions.some(({ effects }) => effects.some((effect) => effect.is(setLanguageContext) || effect.is(redraw)))
    if (docChanged || viewportChanged || isAsked) this.drawStyles()
    if (docChanged || viewportChanged || isAsked || selectionSet) this.drawChips()
  }

  redrawSoon(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.view.dispatch({ effects: redraw.of(null) }), 30)
  }

  destroy(): void {
    clearTimeout(this.timer)
    this.stopListening()
  }

  /** Only what is in sight is read, so that a key costs the same in a text of any length. */
  private readText(): { offset: number; text: string }[] {
    const { state, viewport, visibleRanges } = this.view
    const parts = state.doc.length <= longestSearchedForFences ? [widenToFences(textOf(state), viewport)] : visibleRanges
    return parts.map(({ from, to }) => ({ offset: from, text: state.sliceDoc(from, Math.min(to, from + longestSearchedForFences)) }))
  }

  private drawStyles(): void {
    const { state, viewport } = this.view
    const drawn: Range<Decoration>[] = []
    for (let position = viewport.from; position <= viewport.to;) {
      const line = state.doc.lineAt(position)
      // Without a letter the browser would take it for left to right, whatever the page is.
      if (/\p{L}/u.test(line.text)) drawn.push(ownDirection.range(line.from))
      position = line.to + 1
    }
    const context = state.field(languageContextField)
    for (const { offset, text } of context ? this.readText() : []) {
      for (const { start, end, className } of mergeHighlightRanges(text, collectHighlightRanges(text, context!))) {
        if (!className) continue
        const order = ownOrders.find(({ classes }) => classes.test(className))
        drawn.push(Decoration.mark({ class: className, ...order?.look }).range(offset + start, offset + end))
      }
    }
    this.styles = Decoration.set(drawn, true)
  }

  private drawChips(): void {
    const { state } = this.view
    const context = state.field(languageContextField)
    const drawn: Range<Decoration>[] = []
    for (const { offset, text } of context ? this.readText() : []) {
      for (const chip of buildMentionChips(text, context!, state.selection.main.head - offset)) {
        drawn.push(Decoration.replace({ widget: new MentionChipWidget(chip) }).range(offset + chip.start, offset + chip.end))
      }
    }
    this.chips = Decoration.set(drawn, true)
  }
}

export const promptDecorations = ViewPlugin.fromClass(PromptDecorations, {
  decorations: ({ styles }) => styles,
  eventObservers: {
    compositionend() {
      this.redrawSoon()
    },
  },
  provide(plugin) {
    const chipsOf = (view: EditorView) => view.plugin(plugin)?.chips ?? Decoration.none
    // The arrow keys go by these.
    const isolatesOf = (view: EditorView) =>
      view.plugin(plugin)?.styles.update({ filter: (_from, _to, { spec }) => spec.bidiIsolate !== undefined }) ?? Decoration.none
    return [
      EditorView.decorations.of(chipsOf),
      EditorView.atomicRanges.of(chipsOf),
      EditorView.perLineTextDirection.of(true),
      EditorView.bidiIsolatedRanges.of(isolatesOf),
    ]
  },
})
