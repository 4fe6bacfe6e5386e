import { indentLess, indentMore } from '@codemirror/commands'
import type { Extension } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'

const passingKeys = ['Tab', 'Shift', 'Control', 'Alt', 'Meta', 'Escape']

/** Tab indents for whoever is at work in the text. Who only comes by with this key goes on to the next control. */
export function indentingTab(): Extension {
  let isAtWork = false
  return [
    EditorView.domEventObservers({
      pointerdown: () => void (isAtWork = true),
      keydown: ({ key }) => void (isAtWork ||= !passingKeys.includes(key)),
      // Another window may have the focus for a while.
      blur: ({ relatedTarget }) => void (isAtWork &&= relatedTarget === null),
    }),
    keymap.of([{ key: 'Tab', run: (view) => isAtWork && indentMore(view), shift: (view) => isAtWork && indentLess(view) }]),
  ]
}
