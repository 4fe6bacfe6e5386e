import { historyKeymap, redo } from '@codemirror/commands'
import type { KeyBinding } from '@codemirror/view'

/** On Windows, too, people redo by both keys. */
export const historyKeys: readonly KeyBinding[] = [...historyKeymap, { win: 'Ctrl-Shift-z', run: redo, preventDefault: true }]
