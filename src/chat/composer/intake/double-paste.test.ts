/*
 * Plays a first paste, its change and a second paste through a fresh detector, each row altering
 * one fact of the second.
 */
import { expect, test } from 'vitest'
import { InlineDoublePasteDetector } from './double-paste'

const pasteKey = { key: 'v', code: 'KeyV', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, repeat: false }
const after = { scope: 'a', value: '> long', selection: { start: 6, end: 6 } }

test.each([
  ['the same text at once', {}, true],
  ['a held key', { key: { repeat: true } }, false],
  ['Shift with it', { key: { shiftKey: true } }, false],
  ['too late', { at: 1500 }, false],
  ['another text', { text: 'other' }, false],
  ['another chat', { snapshot: { scope: 'b' } }, false],
  ['a moved caret', { snapshot: { selection: { start: 0, end: 0 } } }, false],
] as [string, { key?: object; at?: number; text?: string; snapshot?: object }, boolean][])('a second paste: %s', (_, second, isDouble) => {
  const detector = new InlineDoublePasteDetector()
  detector.keyDown(pasteKey)
  // The paste begins at 2 and the change ends at 6: the difference is the length of "long", so the
  // change counts as the paste.
  detector.beginPaste('long', { scope: 'a', value: '> ', selection: { start: 2, end: 2 } }, 0)
  detector.change({ ...after, fromPaste: true, insertedText: 'long', fromValueProp: false }, 'a')
  detector.keyDown({ ...pasteKey, ...second.key })
  // 400 lies inside the window of 1500; exactly 1500 is already too late.
  const first = detector.beginPaste(second.text ?? 'long', { ...after, ...second.snapshot }, second.at ?? 400)
  expect(first && [first.from, first.to]).toEqual(isDouble ? [2, 6] : null)
  // Another key resets the detector, so even a first paste that was found may no longer be
  // replaced.
  detector.keyDown({ ...pasteKey, key: 'x', code: 'KeyX' })
  expect(first !== null && detector.isUntouched(first, after)).toBe(false)
})
