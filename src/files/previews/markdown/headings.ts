import { useLayoutEffect, useState } from 'react'
import { decodeAddress } from '../../../lib/decode-address'
import { normalizePath } from '../../../lib/paths'
import { useUIStore } from '../../../shell/ui-store'

/**
 * Scrolls to the heading that a link to the document has named, as soon as it is drawn. Whoever scrolls or presses a key meanwhile reads
 * elsewhere.
 */
export function useSoughtHeading(area: HTMLElement | null, path: string): void {
  const place = useUIStore(({ pendingFileNavigation: wanted }) => (normalizePath(wanted?.path) === path ? wanted : null))
  // Once the document has the focus, nothing is wanted any more.
  const [sought, setSought] = useState(place)
  if (place && place !== sought) setSought(place)
  useLayoutEffect(() => {
    const name = sought?.heading
    if (!area || !name) return undefined
    const controller = new AbortController()
    const { signal } = controller
    const end = () => controller.abort()
    const observer = new MutationObserver(() => showHeading(area, name) && end())
    signal.addEventListener('abort', () => observer.disconnect())
    for (const type of ['wheel', 'touchmove', 'pointerdown', 'keydown']) area.addEventListener(type, end, { passive: true, signal })
    observer.observe(area, { childList: true, subtree: true })
    if (showHeading(area, name)) end()
    return end
  }, [area, sought])
}

/** Answers whether there is one of this name. */
export function showHeading(area: Element, name: string): boolean {
  const headings = [...area.querySelectorAll('h1, h2, h3, h4, h5, h6')]
  const heading =
    headings[
      findHeading(
        headings.map(({ textContent }) => textContent ?? ''),
        name,
      )
    ]
  heading?.scrollIntoView({ block: 'start' })
  return heading !== undefined
}

/**
 * As links name headings: in small letters, without punctuation, with dashes for blanks, and with a number from the second of the same
 * name on. Where a sign stood between two blanks, some write one dash and others two.
 */
export function findHeading(headings: readonly string[], address: string): number {
  const counts = new Map<string, number>()
  const names = headings.map((heading) => {
    const name = heading
      .trim()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\s-]/gu, '')
      .replace(/[\s-]+/g, '-')
    const count = counts.get(name) ?? 0
    counts.set(name, count + 1)
    return count > 0 ? `${name}-${count}` : name
  })
  return names.indexOf(decodeAddress(address).toLowerCase().replace(/-+/g, '-'))
}
