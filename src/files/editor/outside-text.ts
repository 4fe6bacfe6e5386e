import { forceParsing } from '@codemirror/language'
import { Annotation, Transaction } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { textOf } from '../../chat/editor/editor-text'
import { findChanges } from './text-changes'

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
  /** What came while an input method was writing. */
  private withheld: string | null = null

  constructor(private readonly view: EditorView) {}

  noteReport(text: string, ownerText: string): void {
    this.withheld = null
    this.reports = text === ownerText ? [] : [...this.reports.slice(1 - mostReports), text]
  }

  take(text: string): void {
    const report = this.reports.lastIndexOf(text)
    if (report >= 0) this.reports = this.reports.slice(report + 1)
    else this.show(text)
  }

  showWithheld(): void {
    if (this.withheld !== null) this.show(this.withheld)
  }

  private show(text: string): void {
    const { view } = this
    this.reports = []
    this.withheld = null
    if (text === textOf(view.state)) return
    if (view.composing) {
      this.withheld = text
      return
    }
    // Undo takes back what the user did, never what came from elsewhere.
    view.dispatch({ changes: findChanges(textOf(view.state), text), annotations: [fromOutside.of(true), Transaction.addToHistory.of(false)] })
    colorWhatIsInSight(view)
  }
}

/** Otherwise colours come late where the editor doesn't stand at the start of its text. */
export function colorWhatIsInSight(view: EditorView): void {
  requestAnimationFrame(() => forceParsing(view, view.viewport.to, parsingTime))
}
