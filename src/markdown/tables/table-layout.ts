import { readFont, stabilizeMarkdownTableWidths } from './markdown-tables'

// When the tables of a text get their column widths: once a frame at most, and again when there is more or less room, or
// when the letters change.

export type TableLayout = {
  /** `now` before the browser paints, else with the next frame. */
  layOut(when: 'now' | 'soon'): void
  dispose(): void
}

/** Texts whose tables must be measured again: all of them in one frame, however many panes were resized. */
const waiting = new Set<() => void>()
let sharedFrame = 0

function layOutTogether(layOut: () => void): void {
  waiting.add(layOut)
  sharedFrame ||= requestAnimationFrame(() => {
    sharedFrame = 0
    const callbacks = [...waiting]
    waiting.clear()
    callbacks.forEach((callback) => callback())
  })
}

type TableState = {
  wrap: boolean
  /** No more rows will come. */
  isSettled: boolean
}

export function createTableLayout(content: HTMLElement, readState: () => TableState): TableLayout {
  let frame = 0
  let place = ''
  let observer: ResizeObserver | null = null

  function layOutNow(): void {
    cancelAnimationFrame(frame)
    frame = 0
    const { wrap, isSettled } = readState()
    if (!isSettled || !content.querySelector('table[data-markdown="table"]')) return
    stabilizeMarkdownTableWidths(content, wrap, { cachedOnly: false })
    observer ??= followPlace()
  }

  /** Larger letters need other widths too, and they make the text higher. */
  function followPlace(): ResizeObserver {
    document.fonts.addEventListener('loadingdone', measureAgain)
    const created = new ResizeObserver(() => {
      const { wrap, isSettled } = readState()
      if (!isSettled) return
      const now = `${content.clientWidth} ${readFont(content)}`
      if (place === now) return
      place = now
      if (!stabilizeMarkdownTableWidths(content, wrap, { cachedOnly: true })) layOutTogether(layOutNow)
    })
    created.observe(content)
    return created
  }

  /** A font that comes late changes how long every word is. */
  function measureAgain(): void {
    for (const table of content.querySelectorAll('table[data-markdown="table"]')) table.setAttribute('data-md-table-layout', 'pending')
    layOutTogether(layOutNow)
  }

  return {
    layOut(when) {
      if (when === 'now') return layOutNow()
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(layOutNow)
    },
    dispose() {
      cancelAnimationFrame(frame)
      waiting.delete(layOutNow)
      observer?.disconnect()
      document.fonts.removeEventListener('loadingdone', measureAgain)
    },
  }
}
