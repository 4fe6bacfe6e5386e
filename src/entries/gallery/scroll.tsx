/*
 * Shows scroll containers in five situations: a list of changing length, code that overflows both
 * ways, a pane under a fixed heading, a transcript scrolled by code, and a sideways row. Three
 * sections use ScrollableOverlay, which wraps its content. The transcript instead scrolls a plain
 * element and ties a separate OverlayScrollbar to it through a ref, and the sideways row uses
 * ScrollShadow alone. State is local to a section, except for the scrollbar preference, which
 * lives in the shared UI store.
 */
import { useRef, useState } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { OverlayScrollbar } from '../../ui/scrolling/overlay-scrollbar'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { ScrollShadow } from '../../ui/scrolling/scroll-shadow'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Scroll containers',
  sections: [
    { title: 'A list', render: List },
    { title: 'Both directions', render: BothDirections },
    { title: 'Always visible, and below a heading', render: AlwaysVisible },
    { title: 'Only the person’s own scrolling shows the bar', render: Transcript },
    { title: 'Sideways', render: Sideways },
  ],
}

/**
 * List repeats these names in a cycle, while Sideways uses each one as a React key, so they must
 * stay unique.
 */
const files = ['upload.ts', 'errors.ts', 'upload.test.ts', 'store.ts', 'retry.ts', 'region.ts', 'schema.ts', 'jobs.ts']

function List() {
  // At 24 rows of 1.75rem the list is 42rem high and overflows its 14rem box. At 3 rows it needs
  // 5.25rem and fits, so the two buttons switch between a scrolling and a resting container.
  const [count, setCount] = useState(24)
  // Names wrap around the eight entries: index 8 gives 8 % 8 = 0, so the ninth row is upload.ts
  // again. Because names repeat, the index is the key, which holds up as rows are only added or
  // removed at the end.
  return (
    <div className="flex flex-wrap items-start gap-4">
      <ScrollableOverlay
        tabIndex={0}
        role="region"
        aria-label="Files"
        useScrollShadow
        scrollShadowSize={32}
        disableHorizontal
        outerClassName="h-56 w-72 rounded-lg border border-border"
        className="p-1"
      >
        {Array.from({ length: count }, (_, index) => (
          <div key={index} className="flex h-7 items-center gap-2 rounded-sm px-2 hover:bg-hover">
            <span className="grow font-mono text-code">{files[index % files.length]}</span>
            <span className="text-meta text-faint-foreground tabular-nums">{index + 1}</span>
          </div>
        ))}
      </ScrollableOverlay>
      <div className="flex gap-2">
        <Button variant="outline" size="sm" onClick={() => setCount(3)}>
          Three files
        </Button>
        <Button variant="outline" size="sm" onClick={() => setCount(24)}>
          Many files
        </Button>
      </div>
    </div>
  )
}

function BothDirections() {
  // The w-max class keeps the code as wide as its longest line, and that is what makes it overflow
  // sideways. In the template only the line number and nothing else is filled in: the braces after
  // “error,” have no dollar sign and are printed as text.
  return (
    <ScrollableOverlay
      tabIndex={0}
      role="region"
      aria-label="Code"
      outerClassName="h-40 max-w-md rounded-lg border border-border bg-code-background"
      className="p-3"
    >
      <pre className="w-max font-mono text-code">
        {Array.from(
          { length: 14 },
          (_, line) => `${line + 1}  if (!passesByItself(error)) throw new UploadError(error, { key, attempt, region: store.region })`,
        ).join('\n')}
      </pre>
    </ScrollableOverlay>
  )
}

function AlwaysVisible() {
  // The flag comes from the UI store, so the button changes it for whatever else reads that store,
  // not just for this pane.
  const isAlways = useUIStore((state) => state.alwaysShowScrollbars)
  const setAlways = useUIStore((state) => state.setAlwaysShowScrollbars)
  // The heading lies over the pane, so two offsets must follow its height. At a 16px root, h-9 is
  // 36px, the value given to verticalTrackStart, and pt-11 is 44px, which starts the text 8px
  // below the heading. Change the heading's height and both need changing.
  return (
    <div className="flex flex-wrap items-start gap-4">
      <div className="relative w-72 rounded-lg border border-border">
        <div className="absolute inset-x-0 top-0 z-1 flex h-9 items-center rounded-t-lg border-b bg-background px-3 font-semibold">
          General
        </div>
        <ScrollableOverlay
          tabIndex={0}
          role="region"
          aria-label="Settings"
          outerClassName="h-48"
          className="px-3 pt-11"
          verticalTrackStart={36}
        >
          <p className="h-96">Settings pages scroll below their heading.</p>
        </ScrollableOverlay>
      </div>
      <Button variant="chip" size="sm" aria-pressed={isAlways} onClick={() => setAlways(!isAlways)}>
        Always show scrollbars
      </Button>
    </div>
  )
}

/**
 * Attaches the scrollbar to an element that scrolls by itself. OverlayScrollbar is a sibling of
 * that element and not a child, so it doesn't move away with the text. The paragraphs never change
 * after the first render, which is why it can do without observing mutations.
 */
function Transcript() {
  // Shared by the scrolling element, the scrollbar and the button. It is null until the element is
  // mounted, hence the optional call in the button. That button scrolls by 40px from code, so it
  // can be compared with scrolling by hand under userIntentOnly.
  const containerRef = useRef<HTMLDivElement>(null)
  return (
    <div className="flex flex-wrap items-start gap-4">
      <div className="relative h-40 w-72 overflow-hidden rounded-lg border border-border">
        <div
          ref={containerRef}
          tabIndex={0}
          role="region"
          aria-label="Transcript"
          className="overlay-scrollbar-target overlay-scrollbar-container size-full overflow-y-auto p-3"
        >
          {Array.from({ length: 20 }, (_, index) => (
            <p key={index} className="mb-2">
              The upload gives up on the first error, whatever it is.
            </p>
          ))}
        </div>
        <OverlayScrollbar containerRef={containerRef} disableHorizontal userIntentOnly observeMutations={false} />
      </div>
      <Button variant="outline" size="sm" onClick={() => containerRef.current?.scrollBy(0, 40)}>
        Scroll on
      </Button>
    </div>
  )
}

function Sideways() {
  // Holds whatever ScrollShadow last reported and prints it as it is. 'none' stands until the
  // first report.
  const [visibility, setVisibility] = useState('none')
  // The names may not wrap, so the flex items can't shrink below their text, and the row overflows
  // when they need more than its maximum width.
  return (
    <div className="flex flex-col gap-2">
      <ScrollShadow
        orientation="horizontal"
        size={32}
        tabIndex={0}
        role="region"
        aria-label="Tabs"
        className="overlay-scrollbar-container flex max-w-sm gap-1 overflow-x-auto"
        onVisibilityChange={setVisibility}
      >
        {files.map((file) => (
          <span key={file} className="rounded-md bg-active px-2 py-1 whitespace-nowrap">
            {file}
          </span>
        ))}
      </ScrollShadow>
      <span className="text-meta text-muted-foreground">
        More to see: <output>{visibility}</output>
      </span>
    </div>
  )
}
