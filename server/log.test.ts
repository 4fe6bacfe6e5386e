/*
 * Sends text with escape sequences and bare control characters through the terminal log and checks
 * that only the readable letters come out.
 */
import { expect, test, vi } from 'vitest'
import { terminalLog } from './log'

test('what an agent says gives the terminal no orders', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  terminalLog.warn('agent', 'a\x1b]52;c;aGFja2Vk\x07b\x1b[2Jc\r\x9b2Jd\x08', new Error('e\x1b]0;title\x1b\\f'))
  expect(warn.mock.lastCall?.[0]).toMatch(/^\d\d:\d\d:\d\d agent: abcd\n {2}Error: ef\n/)
  warn.mockRestore()
})
