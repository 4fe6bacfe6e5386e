import { useState } from 'react'

const firstHeight = 240
const lowest = 48
/** A taller page scrolls. This also ends the growth of one that is always a little taller than its frame. */
const tallest = 1200

/** By part, so that a card which comes back into the transcript has its size at once. */
const heights = new Map<string, number>()

export function knownPageHeight(partId: string): number {
  return heights.get(partId) ?? firstHeight
}

export function usePageHeight(partId: string): [height: number, report: (height: number) => void] {
  const [height, setHeight] = useState(() => knownPageHeight(partId))
  const report = (reported: number) => {
    heights.set(partId, Math.min(tallest, Math.max(lowest, Math.ceil(reported))))
    setHeight(knownPageHeight(partId))
  }
  return [height, report]
}
