/*
 * Checks that a text read and written back unedited equals the original, and that line breaks
 * become "\n" only where all of them are "\r\n".
 */
import { expect, test } from 'vitest'
import { readText, writeText } from './text-form'

test.each([
  ['plain lines', 'a\nb\n', 'a\nb\n'],
  ['Windows lines with a byte order mark', '\uFEFFa\r\nb', 'a\nb'],
  ['mixed line breaks', 'a\r\nb\nc\rd', 'a\r\nb\nc\rd'],
  ['a carriage return alone', 'a\rb\r\n', 'a\rb\r\n'],
])('a text with %s is edited with "\\n" and saved as it was', (_name, content, edited) => {
  const { text, form } = readText(content)
  expect(text).toBe(edited)
  expect(writeText(text, form)).toBe(content)
})

// The "\r\n" within the pasted text must not grow into "\r\r\n".
test('what is pasted into a Windows file gets its line breaks', () => {
  expect(writeText('a\nb\r\nc', readText('x\r\ny').form)).toBe('a\r\nb\r\nc')
})
