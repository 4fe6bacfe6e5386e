import { useEffect } from 'react'
import { expressionOf } from '../../lib/word-expression'
import { paintMatches } from '../../ui/text/text-matches'
import { useDiffScroller } from '../diff/diff-scroller'
import { goOnceDrawn } from '../diff/go-once-drawn'
import type { SoughtLine } from './diff-search-bar'
import { findWords, paintWords } from './paint-words'

/** Goes to the line as soon as it is drawn, and marks the words wherever they stand. */
export function ShowSoughtLine({ sought }: { sought: SoughtLine | null }) {
  const { element, steadyScroll } = useDiffScroller()
  useEffect(() => {
    const area = element.current
    if (!area || !sought?.line) return
    const { line, query } = sought
    const section = area.querySelector(`[data-review-file="${CSS.escape(line.path)}"]`)
    const goThere = () => {
      for (const [container, renderer] of steadyScroll.renderers) {
        const place = section?.contains(container) ? renderer.findPlace(line.lineNumber, line.side) : null
        if (!place) continue
        // In a line of many rows the words may stand far below its beginning.
        const words = place.element && findWords(place.element, new RegExp(expressionOf(query), 'giu'))[0]?.getBoundingClientRect()
        const top = (words ?? place).top - area.getBoundingClientRect().top
        // Below the file's name and the search, and not at the very end.
        if (top <= 90 || top >= area.clientHeight - 60) {
          steadyScroll.leave(() => {
            area.scrollTop += top - area.clientHeight / 3
          })
        }
        const column = place.element?.closest('[data-code]')
        if (words && column) showSideways(column, words)
        return place
      }
      return null
    }
    const place = goThere()
    if (place?.element) return
    // Only what is near is read.
    if (section && !place) {
      steadyScroll.leave(() => {
        area.scrollTop += section.getBoundingClientRect().top - area.getBoundingClientRect().top
      })
    }
    return goOnceDrawn(area, steadyScroll, () => Boolean(goThere()?.element))
  }, [sought, element, steadyScroll])

  useEffect(() => {
    if (!sought) return
    const paint = () => paintWords([...steadyScroll.renderers.keys()], sought)
    paint()
    const forget = steadyScroll.onDrawn(paint)
    return () => {
      forget()
      paintMatches(sought, null)
    }
  }, [sought, steadyScroll])
  return null
}

/** Lines may run on beside what is shown, and their numbers lie over the beginning. */
function showSideways(column: Element, words: DOMRect): void {
  const { left, right, width } = column.getBoundingClientRect()
  if (words.left < left + 80 || words.right > right) column.scrollLeft += words.left - left - width / 3
}
