/*
 * Draws the stops of a tour and the files that no stop covers. A stop has a header with its
 * number, importance and prose, and its files below; the leftovers are a section that opens on a
 * click and grows page by page. Both pass their files to the same list, which turns them into
 * review files and shows them opened, without the means to change them.
 */
import { Fragment, memo, useMemo, useState } from 'react'
import type { WalkthroughStop } from '../../contract/walkthroughs'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { isSameContent } from '../../sync/same-content'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { FileSection } from '../files/file-section'
import { toReviewFile, type TourFile, type TourStop } from './build-tour'
import type { TourPlace } from './tour-pages'

type SectionProps = TourPlace & { isSplit: boolean }

/** What one stop says, and the lines that it is about. */
export const TourStopSection = memo(function TourStopSection({
  stop: { stop, position, files, missing },
  isActive,
  ...place
}: SectionProps & { stop: TourStop; isActive: boolean }) {
  // Compared by isSameContent and not by identity, as buildTour makes new stop objects each time
  // it runs. Scrolling changes the active stop often, and the stops that it doesn't concern need
  // not be drawn again.
  const { t } = useI18n()
  // Shown just when hunks are missing. If no file is left then, the whole stop is out of date;
  // otherwise the number missing picks the wording. A stop that named no hunks has neither files
  // nor this line.
  const stale =
    files.length === 0 ? 'walkthrough.stop.staleAll' : byCount(missing, 'walkthrough.stop.staleOne', 'walkthrough.stop.stalePartial')
  // The pages look for data-stop-id, both to jump to a stop and to find the one being read.
  return (
    <section data-stop-id={stop.id} aria-label={stop.title} className="border-b">
      <header className="flex gap-2.5 px-3 pt-4 pb-3">
        <span
          className={`grid size-5 shrink-0 place-items-center rounded-full text-micro font-medium tabular-nums ${isActive ? 'bg-primary text-primary-foreground' : 'bg-active text-muted-foreground'}`}
        >
          {position}
        </span>
        <div className="flex min-w-0 flex-col gap-1.5">
          <h3 className="flex flex-wrap items-center gap-x-2 text-ui-header font-semibold">
            <bdi className="wrap-anywhere">{stop.title}</bdi>
            <ImportanceBadge importance={stop.importance} />
          </h3>
          <Prose text={stop.prose} />
          {missing > 0 && (
            <p className="flex items-center gap-1.5 text-meta text-warning">
              <Icon name="error-warning" className="size-3.5 shrink-0" />
              {t(stale, { count: missing })}
            </p>
          )}
        </div>
      </header>
      <Files files={files} {...place} />
    </section>
  )
}, isSameContent)

function Files({ files, directory, repository, isVisible, isSplit }: SectionProps & { files: readonly TourFile[] }) {
  const { t } = useI18n()
  // Kept between renders, because toReviewFile makes a new object at each call. It also drops
  // isCut, which is why that travels beside the file.
  const shown = useMemo(() => files.map((file) => ({ file: toReviewFile(file, repository), isCut: file.isCut })), [files, repository])
  // A path can serve as the key, since joinHunks makes one file of the hunks of a path.
  return shown.map(({ file, isCut }) => (
    <Fragment key={file.path}>
      <FileSection
        file={file}
        isOpen
        directory={repository.directory}
        panelDirectory={directory}
        scope={null}
        compared={null}
        canChange={false}
        isSplit={isSplit}
        canSplit={isSplit}
        isVisible={isVisible}
      />
      {isCut && <p className="border-b px-3 py-1.5 text-meta text-muted-foreground">{t('diffView.state.cut')}</p>}
    </Fragment>
  ))
}

function ImportanceBadge({ importance }: { importance: WalkthroughStop['importance'] }) {
  const { t } = useI18n()
  // An ordinary stop goes without a badge, so that the others stand out. Theirs can be reached
  // with the keyboard, as the hint would otherwise need a pointer.
  if (importance === 'normal') return null
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <StatusBadge tone={importance === 'critical' ? 'warning' : 'neutral'} tabIndex={0}>
          {t(`walkthrough.importance.${importance}`)}
        </StatusBadge>
      </TooltipTrigger>
      <TooltipContent>{t(`walkthrough.importance.${importance}Hint`)}</TooltipContent>
    </Tooltip>
  )
}

/** Paragraphs, and code between backticks. Nothing else that a model writes about foreign code is followed: no links, no pictures. */
function Prose({ text }: { text: string }) {
  // Blank lines part the paragraphs. Splitting by a pattern with a group keeps what it matched, so
  // text and code take turns: a sentence with one name in backticks gives text, code, text, and
  // the code has the odd index. That holds for code at the very start too, as an empty piece then
  // comes first. The slice takes off the backticks; a single one without a partner stays as text.
  return text
    .split(/\n{2,}/)
    .filter(Boolean)
    .map((paragraph, index) => (
      <p key={index} dir="auto" className="max-w-[46rem] wrap-anywhere">
        {paragraph.split(/(`[^`\n]+`)/).map((piece, at) =>
          at % 2 === 0 ? (
            piece
          ) : (
            <code key={at} className="rounded-sm bg-active px-1 py-0.5 font-mono text-[0.9em]">
              {piece.slice(1, -1)}
            </code>
          ),
        )}
      </p>
    ))
}

/** There may be thousands of files that no model was told of. */
const filesPerPage = 100

/** Closed at first: whoever wants to be sure looks in here. */
export function RestOfTour({ files, ...place }: SectionProps & { files: readonly TourFile[] }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // Lives here and not in the list, so closing and opening again shows as many files as before.
  const [shown, setShown] = useState(filesPerPage)
  // Slicing gives a new array, and without the memo the list would convert its files again on each
  // render.
  const listed = useMemo(() => files.slice(0, shown), [files, shown])
  // No file is drawn while the section is closed. The heading counts the files in total, the
  // button those still to come: with 250 it says 150, after a click 50, and after another it is
  // gone.
  return (
    <section aria-label={t('walkthrough.uncovered.title')}>
      <h2>
        <button
          type="button"
          aria-expanded={isOpen}
          className="flex h-10 w-full items-center gap-1.5 px-3 text-start font-medium hover:bg-hover"
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground" />
          {t('walkthrough.uncovered.title')}
          <span className="text-meta font-normal text-muted-foreground tabular-nums">{files.length}</span>
        </button>
      </h2>
      {isOpen ? (
        <Files files={listed} {...place} />
      ) : (
        <p className="px-9 pb-3 text-meta text-muted-foreground">{t('walkthrough.uncovered.description')}</p>
      )}
      {isOpen && shown < files.length && (
        <Button variant="ghost" size="sm" className="m-2" onClick={() => setShown(shown + filesPerPage)}>
          {t('walkthrough.uncovered.more', { count: files.length - shown })}
        </Button>
      )}
    </section>
  )
}
