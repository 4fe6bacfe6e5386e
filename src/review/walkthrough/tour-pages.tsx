/*
 * Lays out a tour as one long scroll of chapters and stops, with the contents beside it or, in a
 * narrow panel, as a menu above. The measured width decides on that and on whether files show both
 * sides. The active stop is set from two directions: scrolling looks for the stop at the reading
 * line, and a choice in the contents jumps to a stop and marks it at once. For a moment after a
 * jump the first is held back, or it could overrule the second.
 */
import { type RefObject, useRef, useState } from 'react'
import type { RepositoryPlace } from '../../git/state/repository-place'
import { useReviewChoicesStore } from '../../kit/diffs/review-choices-store'
import { DiffScrollerProvider, useDiffScroller } from '../diff/diff-scroller'
import { findFirst } from '../../lib/find-first'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { leastForLayouts, useWidth } from '../use-width'
import type { Tour } from './build-tour'
import { ChapterTitle, TourContents, TourContentsMenu } from './tour-contents'
import { RestOfTour, TourStopSection } from './tour-stop-section'

/** From here on, in pixels, the list of stops stands beside them. */
const leastForContents = 720
/** From here on there is room for both sides of a file beside that list. */
const leastForBothSides = 1_000
/** A stop counts as being read from here on, as a part of the height. */
const readingLine = 0.3
/** In milliseconds. Until then it may still be the jump that scrolls: below a short stop the next one lies at the reading line. */
const jumpTime = 250

export type TourPlace = {
  /** Of the panel. */
  directory: string
  /** Whose changes are explained. */
  repository: RepositoryPlace
  isVisible: boolean
}

type TourPagesProps = TourPlace & { tour: Tour }

/**
 * Apart from Pages, because that one asks for the diff scroller and so has to stand below its
 * provider.
 */
export function TourPages(props: TourPagesProps) {
  const scroller = useRef<HTMLDivElement>(null)
  return (
    <DiffScrollerProvider element={scroller}>
      <Pages scroller={scroller} {...props} />
    </DiffScrollerProvider>
  )
}

function Pages({ scroller, tour, ...place }: TourPagesProps & { scroller: RefObject<HTMLDivElement | null> }) {
  const { steadyScroll } = useDiffScroller()
  // Measured is the frame, not the scroller: the scroller gets narrower when the contents stand
  // beside it, and the layout would then depend on its own result.
  const frame = useRef<HTMLDivElement>(null)
  const width = useWidth(frame)
  const layout = useReviewChoicesStore((state) => state.layout)
  // Before the first measurement the width is 0, which would count as narrow. What is drawn below
  // therefore asks for a width above 0 too.
  const isWide = width >= leastForContents
  // A chosen layout is followed as long as two sides can be read. At 800 pixels files are split if
  // side by side was chosen, and not split if nothing was.
  const isSplit = layout ? layout === 'side-by-side' && width >= leastForLayouts : width >= leastForBothSides
  const [activeId, setActiveId] = useState(tour.stops[0]?.stop.id)
  // The first stop is in view from the start, so it counts as visited without a scroll.
  const [visited, setVisited] = useState<ReadonlySet<string>>(() => new Set(activeId ? [activeId] : []))

  const activate = (id: string) => {
    setActiveId(id)
    // Handing back the same set tells React that nothing changed; a new id needs a copy, as state
    // isn't altered in place.
    setVisited((ids) => (ids.has(id) ? ids : new Set(ids).add(id)))
  }

  // A ref, since no render depends on it. Minus infinity lets the very first scroll be followed.
  const lastJump = useRef(-Infinity)
  const follow = () => {
    if (performance.now() - lastJump.current < jumpTime) return
    const id = scroller.current && findReadStop(scroller.current)
    if (id && id !== activeId) activate(id)
  }

  const jump = (id: string) => {
    const area = scroller.current
    // An id may hold quotes or backslashes, which would break the selector unescaped.
    const section = area?.querySelector(`[data-stop-id="${CSS.escape(id)}"]`)
    if (!area || !section) return
    // Noted before the scrolling, so that the scroll event it causes already finds the new time.
    lastJump.current = performance.now()
    steadyScroll.leave(() => {
      // Brings the top of the section to the top of the area: with the section at 700 and the area
      // at 100 it scrolls on by 600.
      area.scrollTop += section.getBoundingClientRect().top - area.getBoundingClientRect().top
    })
    // Marked here, since the scroll of the jump itself isn't followed.
    activate(id)
  }

  const contents = { tour, activeId, visited, onSelect: jump }
  return (
    <div ref={frame} className="flex h-full min-h-0 flex-col">
      {width > 0 && !isWide && <TourContentsMenu {...contents} />}
      <div className="flex min-h-0 flex-1">
        {isWide && <TourContents {...contents} />}
        <ScrollableOverlay
          ref={scroller}
          disableHorizontal
          preventOverscroll
          observeMutations={false}
          outerClassName="min-h-0 min-w-0 flex-1"
          className="bg-[var(--panel-ground,var(--surface-background))] will-change-scroll [overflow-anchor:none]"
          onScroll={follow}
        >
          <div className="pb-[40vh]">
            {width > 0 && !isWide && tour.focus && (
              <p dir="auto" className="px-3 pt-3 text-muted-foreground wrap-anywhere">
                {tour.focus}
              </p>
            )}
            {width > 0 &&
              tour.chapters.map(({ chapter, stops }) => (
                <section key={chapter.id} aria-label={chapter.title}>
                  <ChapterTitle chapter={chapter} className="px-3 pt-4" />
                  {stops.map((stop) => (
                    <TourStopSection key={stop.stop.id} stop={stop} isActive={stop.stop.id === activeId} isSplit={isSplit} {...place} />
                  ))}
                </section>
              ))}
            {width > 0 && tour.rest.length > 0 && <RestOfTour files={tour.rest} isSplit={isSplit} {...place} />}
          </div>
        </ScrollableOverlay>
      </div>
    </div>
  )
}

/** The last stop that begins above the reading line. There may be hundreds. */
function findReadStop(area: HTMLElement): string | undefined {
  // With the area at 100 and 600 high, the line lies at 280.
  const line = area.getBoundingClientRect().top + area.clientHeight * readingLine
  const sections = area.querySelectorAll<HTMLElement>('[data-stop-id]')
  // The sections stand in the order of their tops, so the one before the first below the line is
  // being read: if that is index 3, it is 2. Above the first stop the index is held at 0, and
  // without sections the result is undefined.
  const next = findFirst(sections, (section) => section.getBoundingClientRect().top > line)
  return sections[Math.max(0, next - 1)]?.dataset.stopId
}
