import type { ComposerEditorHandle } from '../editor-types'
import { longestQuery, type Trigger } from './triggers'

/**
 * The edit that writes a chosen suggestion, with its mark, over the word being typed, and leaves the caret behind a space. `hasGoneOn`: more
 * was written since the choice.
 */
export function completeTrigger(text: string, { start, query }: Trigger, completion: string, hasGoneOn = false) {
  const caret = start + 1 + query.length
  // The rest of the word goes, too, when the choice ends in it. Anything else behind the caret is the user's own.
  const rest = hasGoneOn ? '' : (/^\S*/.exec(text.slice(caret, caret + longestQuery))?.[0] ?? '')
  const end = completion.endsWith(rest) ? caret + rest.length : caret
  return { from: start, to: text[end] === ' ' ? end + 1 : end, insert: `${completion} ` }
}

/** The caret stays behind what was written since the choice. `isWritten`: else the word only goes. */
export function writeCompletion(editor: ComposerEditorHandle, trigger: Trigger, completion: string, isWritten = true): void {
  const { start, end } = editor.getSelection()
  const hasGoneOn = end !== trigger.start + 1 + trigger.query.length
  const { from, to, insert } = completeTrigger(editor.getValue(), trigger, completion, hasGoneOn)
  const written = isWritten ? insert : ''
  const move = (at: number) => (at < from ? at : Math.max(at, to) + written.length - (to - from))
  editor.replaceRange(from, to, written, move(start), move(end))
  editor.focus({ preventScroll: true })
}
