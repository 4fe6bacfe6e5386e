import { expect, test, vi } from 'vitest'
import { handleListNavigationKeys, isPlainEscape, listNavigationKeyFor } from './list-keys'

const press = (key: string, more = {}) => ({ key, code: '', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false, ...more })

test.each([
  [press('n'), 'ArrowDown'],
  [press('N'), 'ArrowDown'],
  [press('т', { code: 'KeyN' }), 'ArrowDown'],
  [press('p'), 'ArrowUp'],
  [press('з', { code: 'KeyP' }), 'ArrowUp'],
  [press('j'), null],
  [press('n', { ctrlKey: false }), null],
  [press('n', { shiftKey: true }), null],
  [press('n', { metaKey: true }), null],
  [press('p', { altKey: true }), null],
])('%o is %s', (event, key) => {
  expect(listNavigationKeyFor(event)).toBe(key)
})

test('a key press that somebody has taken moves nothing', () => {
  const dispatch = vi.fn()
  const event = { ...press('n'), defaultPrevented: false, cancelBubble: false, preventDefault: vi.fn(), stopPropagation: vi.fn() }
  expect(handleListNavigationKeys({ ...event, defaultPrevented: true }, dispatch)).toBe(false)
  expect(handleListNavigationKeys({ ...event, cancelBubble: true }, dispatch)).toBe(false)
  expect(dispatch).not.toHaveBeenCalled()
  expect(handleListNavigationKeys(event, dispatch)).toBe(true)
  expect(dispatch.mock.calls).toEqual([['ArrowDown']])
  expect(event.preventDefault).toHaveBeenCalled()
  expect(event.stopPropagation).toHaveBeenCalled()
})

test('Escape that drops the text of an input method is not ours', () => {
  expect(isPlainEscape({ key: 'Escape', keyCode: 27, isComposing: false })).toBe(true)
  expect(isPlainEscape({ key: 'Escape', keyCode: 27, isComposing: true })).toBe(false)
  expect(isPlainEscape({ nativeEvent: { keyCode: 229 }, key: 'Escape' })).toBe(false)
})
