/*
 * Two searches share the highlight names, and ending one must keep the other's ranges. Plain
 * strings stand in for ranges.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { matchNames, paintMatches } from './text-matches'

beforeEach(() => {
  // A Set has the `add`, `clear` and iteration needed here.
  vi.stubGlobal('Highlight', Set)
  vi.stubGlobal('CSS', { highlights: new Map() })
  // Vitest runs the returned function after each test.
  return () => vi.unstubAllGlobals()
})

test('closing one search leaves the marks of another', () => {
  const [inChat, inPreview, next] = ['chat', 'preview', 'next'] as unknown as [Range, Range, Range]
  const painted = () => Object.values(matchNames).map((name) => [...(CSS.highlights.get(name) ?? [])])
  const [chat, preview] = [{}, {}]
  paintMatches(chat, { all: [], current: [inChat] })
  paintMatches(preview, { all: [next], current: [inPreview] })
  expect(painted()).toEqual([[next], [inChat, inPreview]])
  paintMatches(preview, null)
  expect(painted()).toEqual([[], [inChat]])
  paintMatches(chat, null)
  expect(CSS.highlights.size).toBe(0)
})
