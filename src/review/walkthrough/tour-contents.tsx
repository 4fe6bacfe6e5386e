/*
 * Draws the contents of a tour in two shapes: a column with chapters, stops and paths, and a menu
 * in a toolbar that lists the stops alone. Both take the same props and keep no selection of their
 * own. The id passed in says which stop is marked, and a click hands the id of another to the
 * caller, who scrolls there and passes the new one down. The chapter heading is shared with the
 * tour itself.
 */
import { useEffect, useRef } from 'react'
import type { WalkthroughChapter } from '../../contract/walkthroughs'
import { useI18n } from '../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { Button } from '../../ui/button'
import { Icon, type IconName } from '../../ui/icons/icon'
import { PanelToolbar } from '../../ui/panel-toolbar'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import type { Tour, TourStop } from './build-tour'

/**
 * There is no active id when the tour has no stops. The visited ids matter to the column alone, as
 * the menu has no ticks.
 */
type TourContentsProps = {
  tour: Tour
  activeId: string | undefined
  visited: ReadonlySet<string>
  onSelect: (stopId: string) => void
}

/**
 * Keyed by the icons that the contract allows, so one that is added there doesn't compile until it
 * has a picture here.
 */
const chapterIcons: Record<WalkthroughChapter['icon'], IconName> = {
  bug: 'bug',
  wrench: 'tools',
  path: 'compass-3',
  flask: 'flask',
  doc: 'file-text',
  gear: 'settings-3',
}

/**
 * How many paths a stop lists before the others are summed up: of 5 files three are named and 2
 * are counted.
 */
const mostPaths = 3

/**
 * The title may be written in another direction than the interface; bdi keeps it from reordering
 * what stands around it.
 */
export function ChapterTitle({ chapter, className }: { chapter: WalkthroughChapter; className: string }) {
  return (
    <h2 className={`flex items-center gap-1.5 text-meta font-medium text-muted-foreground ${className}`}>
      <Icon name={chapterIcons[chapter.icon]} className="size-3.5 shrink-0" />
      <bdi className="truncate">{chapter.title}</bdi>
    </h2>
  )
}

/** The chapters with their stops, beside the tour. */
export function TourContents({ tour, activeId, visited, onSelect }: TourContentsProps) {
  const { t } = useI18n()
  // The column keeps its width and scrolls apart from the tour. The number at its end counts files
  // with hunks that no stop names, so a file of which a stop shows another part is counted too.
  return (
    <nav aria-label={t('walkthrough.toc.label')} className="flex w-64 shrink-0 flex-col border-e">
      <ScrollableOverlay disableHorizontal observeMutations={false} outerClassName="min-h-0 flex-1">
        <div className="flex flex-col gap-3 p-2">
          {tour.focus && (
            <p dir="auto" className="px-1.5 pt-1 text-meta text-muted-foreground wrap-anywhere">
              {tour.focus}
            </p>
          )}
          {tour.chapters.map(({ chapter, stops }) => (
            <div key={chapter.id} role="group" aria-label={chapter.title}>
              <ChapterTitle chapter={chapter} className="px-1.5 pb-1" />
              {stops.map((stop) => (
                <StopButton
                  key={stop.stop.id}
                  stop={stop}
                  isActive={stop.stop.id === activeId}
                  isVisited={visited.has(stop.stop.id)}
                  onSelect={onSelect}
                />
              ))}
            </div>
          ))}
          {tour.rest.length > 0 && (
            <p className="px-1.5 text-meta text-muted-foreground">{t('walkthrough.toc.uncovered', { count: tour.rest.length })}</p>
          )}
        </div>
      </ScrollableOverlay>
    </nav>
  )
}

type StopButtonProps = Pick<TourContentsProps, 'onSelect'> & { stop: TourStop; isActive: boolean; isVisited: boolean }

/**
 * One row of the column. A visited stop swaps its number for a tick, but not while it is active:
 * there the number stays, so that it can be matched with the one beside the stop in the tour. The
 * warning stands for hunks that are gone, be it one or the whole stop.
 */
function StopButton({ stop: { stop, position, files, missing }, isActive, isVisited, onSelect }: StopButtonProps) {
  const { t } = useI18n()
  const button = useRef<HTMLButtonElement>(null)
  // Scrolling the tour changes the active stop without a click here, and its row may then lie out
  // of sight. 'nearest' moves the list no further than needed, and not at all if the row is in
  // view.
  useEffect(() => {
    if (isActive) button.current?.scrollIntoView({ block: 'nearest' })
  }, [isActive])
  // Paths are shown through revealHiddenCharacters, while the key and the title attribute take
  // them unchanged.
  return (
    <button
      ref={button}
      type="button"
      aria-current={isActive ? 'step' : undefined}
      className="flex w-full gap-2 rounded-md px-1.5 py-1 text-start hover:bg-hover aria-[current]:bg-selection"
      onClick={() => onSelect(stop.id)}
    >
      <span className="grid h-5 w-4 shrink-0 place-items-center text-meta text-muted-foreground tabular-nums">
        {isVisited && !isActive ? (
          <Icon name="check" className="size-3.5 text-success" aria-label={t('walkthrough.stop.visited')} />
        ) : (
          position
        )}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5">
          <bdi className="truncate">{stop.title}</bdi>
          {missing > 0 && (
            <Icon name="error-warning" className="size-3.5 shrink-0 text-warning" aria-label={t('walkthrough.stop.staleShort')} />
          )}
        </span>
        {files.slice(0, mostPaths).map(({ path }) => (
          <bdi key={path} title={path} className="block truncate text-meta text-muted-foreground">
            {revealHiddenCharacters(path)}
          </bdi>
        ))}
        {files.length > mostPaths && (
          <span className="block text-meta text-muted-foreground">
            {t('walkthrough.toc.moreFiles', { count: files.length - mostPaths })}
          </span>
        )}
      </span>
    </button>
  )
}

/** The contents as a menu, where there is no room beside the tour. */
export function TourContentsMenu({ tour, activeId, onSelect }: TourContentsProps) {
  const { t } = useI18n()
  // An id that no stop has falls back to the first stop, so that the trigger has something to
  // name. Without stops there is nothing to choose, and the toolbar is left out.
  const active = tour.stops.find(({ stop }) => stop.id === activeId) ?? tour.stops[0]
  if (!active) return null
  // The stops come as one flat list, without their chapters, so position and count are those of
  // the whole tour: the second stop of a second chapter may well be 5 of 12. The value of the
  // radio group is the id of a stop, which goes to onSelect as a string.
  return (
    <PanelToolbar>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="sm" className="min-w-0 shrink gap-1.5 px-2 text-foreground">
            <span className="shrink-0 text-muted-foreground tabular-nums">
              {t('walkthrough.toc.position', { position: active.position, count: tour.stops.length })}
            </span>
            <bdi className="truncate">{active.stop.title}</bdi>
            <Icon name="arrow-down-s" className="text-muted-foreground" />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start" className="max-w-80">
          <DropdownMenuRadioGroup value={active.stop.id} onValueChange={(id) => onSelect(String(id))}>
            {tour.stops.map(({ stop, position }) => (
              <DropdownMenuRadioItem key={stop.id} value={stop.id} closeOnClick>
                <bdi className="truncate">
                  {position}. {stop.title}
                </bdi>
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
    </PanelToolbar>
  )
}
