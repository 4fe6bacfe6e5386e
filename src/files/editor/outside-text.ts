import { forceParsing } from '@codemirror/language'
import { Annotation, type ChangeSet, Transaction } from '@codemirror/state'
import type { EditorView, ViewUpdate } from '@codemirror/view'
import { textOf } from '../../lib/editor-text'
import { findWordChanges } from '../../lib/text-changes'

const mostReports = 16
/** In milliseconds. */
const parsingTime = 200

const fromOutside = Annotation.define<true>()

export function isFromOutside(transaction: Transaction): boolean {
  return transaction.annotation(fromOutside) === true
}

/** Brings the texts that its owner wants into an editor that somebody is typing in. */
export class OutsideText {
  /** What the owner was told and has not given back yet. When it comes back, more may have been typed. */
  private reports: string[] = []
  /** What came while an input method was writing, as a change to the text in the editor. */
  private withheld: ChangeSet | null = null

  constructor(private readonly view: EditorView) {}

  /** Answers what the owner is to be told: it has what is withheld, and must not lose it by what is typed before that shows. */
  noteChange({ changes, state }: Pick<ViewUpdate, 'changes' | 'state'>, ownerText: string): string {
    this.withheld = this.withheld?.map(changes) ?? null
    const text = this.withheld ? this.withheld.apply(state.doc).toString() : textOf(state)
    this.reports = text === ownerText ? [] : [...this.reports.slice(1 - mostReports), text]
    return text
  }

  take(text: string): void {
    const report = this.reports.lastIndexOf(text)
    if (report >= 0) {
      this.reports = this.reports.slice(report + 1)
      return
    }
    this.reports = []
    const { state } = this.view
    this.withheld = text === textOf(state) ? null : state.changes(findWordChanges(textOf(state), text))
    this.showWithheld()
  }

  showWithheld(): void {
    const { view, withheld } = this
    if (!withheld || view.composing) return
    this.withheld = null
    const { scrollDOM } = view
    const cursorHeight = () => view.lineBlockAt(view.state.selection.main.head).top - scrollDOM.scrollTop
    const before = cursorHeight()
    const isUserThere = view.dom.matches(':focus-within') && before >= 0 && before < scrollDOM.clientHeight
    // Undo takes back what the user did, never what came from elsewhere.
    view.dispatch({ changes: withheld, annotations: [fromOutside.of(true), Transaction.addToHistory.of(false)] })
    // Measures the text now. The place in sight is lost when the next step comes before that.
    view.lineBlockAtHeight(0)
    // The editor itself keeps the first line in sight where it is.
    if (isUserThere) scrollDOM.scrollTop += cursorHeight() - before
    colorWhatIsInSight(view)
  }
}

/** Otherwise colours come late where the editor doesn't stand at the start of its text. */
export function colorWhatIsInSight(view: EditorView): void {
  requestAnimationFrame(() => forceParsing(view, view.viewport.to, parsingTime))
}
