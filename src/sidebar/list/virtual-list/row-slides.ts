import type { DisclosureChange } from '../../model/disclosure-change'
import { copyRowFrame, makeGhost } from './row-frames'

export type Placed = { element: HTMLElement; index: number; start: number }

/** What opened or closed, and the list just before it did. */
export type Disclosure = { change: DisclosureChange; placed: Map<string, Placed>; scrollTop: number; clientHeight: number }

type Run = (element: HTMLElement, keyframes: PropertyIndexedKeyframes, timing: KeyframeAnimationOptions) => Animation

/** In pixels: a row that begins further above the viewport does not reach into it. */
const highestRow = 64

const slide = { duration: 160, easing: 'cubic-bezier(0.2, 0, 0, 1)' }
const crossFade = { duration: 150, easing: 'ease-out' }

/** Asks the page for no size or position: it would have to be laid out once more. */
export function slideRows(snapshot: Disclosure, now: Map<string, Placed>, starts: Float64Array, container: HTMLElement, run: Run): void {
  const { change, placed: before, clientHeight } = snapshot
  // A list that became shorter may have moved under the viewport.
  const scrollTop = Math.max(0, Math.min(snapshot.scrollTop, starts.at(-1)! - clientHeight))
  const scrolled = scrollTop - snapshot.scrollTop
  const isSeen = (...way: number[]) => Math.max(...way) > scrollTop - highestRow && Math.min(...way) < scrollTop + clientHeight
  const { opened, nextHeaderIndex, blockEnd } = change
  const following = opened ? blockEnd : nextHeaderIndex + 1
  const headerEnd = starts[nextHeaderIndex + 1]!
  // How far what follows the block moves. Where that is out of sight, the viewport's height is far enough.
  const [longer, followingInLonger] = opened ? [now, following] : [before, blockEnd]
  const far = [...longer.values()].find(({ index }) => index === followingInLonger)?.start ?? headerEnd + clientHeight
  const distance = (opened ? 1 : -1) * (far - headerEnd)
  const move = (element: HTMLElement, from: number, to: number, opacity?: number[]) => {
    return run(element, { transform: [`translateY(${from}px)`, `translateY(${to}px)`], ...(opacity && { opacity }) }, slide)
  }

  for (const [key, { element, index, start }] of now) {
    if (element.dataset.sidebarStuck !== undefined) continue
    const old = before.get(key)?.start ?? (index >= following ? start - distance : start)
    const isRevealed = opened && index > nextHeaderIndex && index < following
    if (!isSeen(old + scrolled, start)) continue
    if (isRevealed || old + scrolled !== start) move(element, old + scrolled, start, isRevealed ? [0, 1] : undefined)
  }
  for (const [key, { element, index, start }] of before) {
    if (now.has(key) || index <= change.previousHeaderIndex || !isSeen(start + scrolled)) continue
    const ghost = makeGhost(element)
    // Rows that were hidden lie under those that slide over them; rows that are pushed out of sight lie over the new ones.
    container[opened ? 'append' : 'prepend'](ghost)
    removeAfter(ghost, opened ? move(ghost, start, start + distance) : move(ghost, start + scrolled, start, [1, 0]))
  }
}

export function fadeOutHeader(header: HTMLElement, container: HTMLElement, run: Run): void {
  const layer = Object.assign(document.createElement('div'), { className: 'pointer-events-none sticky top-0 z-2 h-0' })
  layer.dataset.sidebarCrossfadeLayer = 'true'
  const ghost = copyRowFrame(header)
  ghost.style.transform = ''
  layer.append(ghost)
  container.prepend(layer)
  removeAfter(layer, run(ghost, { opacity: [1, 0] }, crossFade))
}

function removeAfter(element: HTMLElement, animation: Animation): void {
  const remove = () => element.remove()
  void animation.finished.then(remove, remove)
}
