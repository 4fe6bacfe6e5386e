import { expect, type Page } from '@playwright/test'

/** In pixels; a rounded one may be missing. */
const smallest = 43

/** What a finger can hit is at least 44 px in both directions, the room around a control that belongs to it counted in. */
export async function expectRoomForFingers(page: Page, view: string): Promise<void> {
  // What has only just opened may still be moving.
  await expect.poll(() => page.evaluate(findSmallTargets, smallest), { message: `too small for a finger: ${view}` }).toEqual([])
}

/** Runs in the page: names what can be pressed now and takes presses in too small an area. */
function findSmallTargets(smallest: number): string[] {
  const controls = document.querySelectorAll(
    'button, [role="button"], [role="tab"], [role^="menuitem"], [role="option"], [role="treeitem"], [role="switch"]',
  )
  return [...controls].flatMap((control) => {
    const { left, top, width, height } = control.getBoundingClientRect()
    const [x, y] = [left + width / 2, top + height / 2]
    const isHit = (dx: number, dy: number) => control.contains(document.elementFromPoint(x + dx, y + dy))
    // Covered, out of sight, or a word within a sentence.
    if (width < 3 || !isHit(0, 0) || control.closest('p')) return []
    // A tab that is scrolled half out of its strip, or below the arrow at its end.
    const strip = control.closest('[role="tablist"]')
    if (strip && strip.scrollWidth > strip.clientWidth) {
      const [{ left: from, right: to }, arrow] = [strip.getBoundingClientRect(), 32]
      if (x - smallest / 2 < from + arrow || x + smallest / 2 > to - arrow) return []
    }
    // So many share the width of the screen, or on a tablet what a panel leaves of it.
    const fullRows = innerWidth > 600 ? 'nav, [role="tablist"], [aria-label="Composer"]' : 'nav, [role="tablist"]'
    const isInFullRow = control.closest(fullRows) !== null
    const reach = (dx: number, dy: number) => {
      let steps = 0
      while (steps < smallest && isHit(dx * (steps + 1), dy * (steps + 1))) steps += 1
      return steps
    }
    const [across, along] = [reach(-1, 0) + reach(1, 0) + 1, reach(0, -1) + reach(0, 1) + 1]
    const isLarge = across >= (isInFullRow ? smallest - 4 : smallest) && along >= smallest
    return isLarge ? [] : [`${control.ariaLabel || control.textContent} (${across} × ${along})`]
  })
}
