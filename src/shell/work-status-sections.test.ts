/*
 * Checks how a stored section order and a stored hidden list are read when they hold unknown,
 * repeated or outdated ids.
 */
import { expect, test } from 'vitest'
import { mergeWorkStatusSectionOrder, sanitizeHiddenWorkStatusSections } from './work-status-sections'

test('the stored order is kept as far as its sections exist, and new ones follow', () => {
  const order = mergeWorkStatusSectionOrder(['ext:gone', 'mcp', 'nonsense', 'ext:board', 'mcp', 'ext:Bad'], ['ext:board', 'ext:new'])
  // 'session' comes third because the built-in sections that the stored order lacks follow it,
  // ahead of 'ext:new'.
  expect([order.slice(0, 3), order.at(-1), new Set(order).size]).toEqual([['mcp', 'ext:board', 'session'], 'ext:new', order.length])
})

test('hidden sections are read without what names none', () => {
  expect(sanitizeHiddenWorkStatusSections(['telemetry', 'mcp', 'mcp', 'nonsense'], false)).toEqual(['mcp'])
  expect(sanitizeHiddenWorkStatusSections('telemetry')).toEqual([])
})
