import { eventKeyForShortcut } from '../../../shell/shortcuts/event-keys'
import type { ComposerEditorChange, EditorSelection } from '../../../kit/editor/editor-types'

/** `scope`: whose text it is. */
export type EditorSnapshot = { scope: string; value: string; selection: EditorSelection }

/** A large text that was pasted, and the editor as that left it. */
export type InlinePaste = { clipboardText: string; value: string; scope: string; from: number; to: number; pastedAt: number }

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'repeat'>
type State =
  | { kind: 'idle' }
  | ({ kind: 'pending' } & Omit<InlinePaste, 'value' | 'to'>)
  | { kind: 'inline' | 'ready'; candidate: InlinePaste }

/** Milliseconds from the first paste to the second. */
const pasteWindow = 1500
const idle: State = { kind: 'idle' }

/** Tells when a large text is pasted twice in a row by keyboard: the second time turns the first into an attachment. */
export class InlineDoublePasteDetector {
  #state = idle
  #isKeyboardPaste = false

  invalidate(): void {
    this.#state = idle
    this.#isKeyboardPaste = false
  }

  keyDown(event: Key): void {
    if (['Control', 'Meta', 'Shift', 'Alt'].includes(event.key)) return
    const isPaste = isV(event) && (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && !event.repeat
    if (!isPaste) this.invalidate()
    this.#isKeyboardPaste = isPaste
  }

  keyUp(event: Key): void {
    if (isV(event)) this.#isKeyboardPaste = false
  }

  /** For large texts. Answers the first paste when this is the second. */
  beginPaste(clipboardText: string, snapshot: EditorSnapshot, now: number): InlinePaste | null {
    const state = this.#state
    const isKeyboardPaste = this.#isKeyboardPaste
    this.invalidate()
    if (!isKeyboardPaste) return null
    const candidate = state.kind === 'inline' ? state.candidate : null
    if (candidate?.clipboardText === clipboardText && now - candidate.pastedAt < pasteWindow && matches(candidate, snapshot)) {
      this.#state = { kind: 'ready', candidate }
      return candidate
    }
    this.#state = { kind: 'pending', clipboardText, scope: snapshot.scope, from: snapshot.selection.start, pastedAt: now }
    return null
  }

  change({ value, selection: { start, end }, fromPaste, insertedText }: ComposerEditorChange, scope: string): void {
    const state = this.#state
    const isThePaste =
      state.kind === 'pending' && fromPaste && scope === state.scope && start === end && end - state.from === insertedText.length
    if (!isThePaste) return this.invalidate()
    const { clipboardText, from, pastedAt } = state
    this.#state = { kind: 'inline', candidate: { clipboardText, from, pastedAt, scope, value, to: end } }
  }

  /** Nothing has happened since the second paste: the first may be replaced. */
  isUntouched(candidate: InlinePaste, snapshot: EditorSnapshot): boolean {
    return this.#state.kind === 'ready' && this.#state.candidate === candidate && matches(candidate, snapshot)
  }
}

function isV(event: Key): boolean {
  return eventKeyForShortcut(event).toLowerCase() === 'v'
}

function matches(candidate: InlinePaste, { scope, value, selection }: EditorSnapshot): boolean {
  return scope === candidate.scope && value === candidate.value && selection.start === candidate.to && selection.end === candidate.to
}
